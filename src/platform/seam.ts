/** A place where a lower layer calls a higher one. `app/wire.ts` fills every seam before the register starts. */
export interface Seam<T> {
  provide(implementation: T): void;
  get(): T;
}

export function seam<T>(name: string): Seam<T> {
  let current: T | undefined;
  return {
    provide(implementation) {
      current = implementation;
    },
    get() {
      if (current === undefined) throw new Error(`Nothing has been wired for ${name}`);
      return current;
    },
  };
}
