/** Rounds the binary floating-point value, with ties away from zero. Never gives a negative zero. */
export function roundToPlaces(value: number, places: number): number {
  return Number(value.toFixed(places)) + 0;
}
