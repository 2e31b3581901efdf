import type { RasterSurface, RasterSurfaceEvents } from './raster/surface.ts';

/** Encrypts small secrets for the current user of this machine. */
export interface SecureStorage {
  isEncryptionAvailable(): boolean;
  encryptString(plainText: string): Buffer;
  /** Throws when the bytes were damaged or encrypted elsewhere. */
  decryptString(encrypted: Buffer): string;
  /** Only where the shell chooses among several, as on Linux. */
  getSelectedStorageBackend?(): string;
}

/** One staged HTML file, to be printed with scripts off, backgrounds on, and its own CSS page size preferred. */
export interface PdfJob {
  readonly fileUrl: string;
  readonly pageSize: 'A4' | 'Letter';
  /** Every other request of the document must be cancelled. */
  allows(url: string): boolean;
}

/** All that the register knows of the program around it: the desktop shell, or a plain Node process. */
export interface Host {
  readonly name: string;
  readonly version: string;
  /** Keeps its database in the data folder and guards against its loss. False only in a desktop development run. */
  readonly isInstalled: boolean;
  /** A packaged desktop build, the only kind that reports usage. */
  readonly isPackaged: boolean;
  /** False in a plain Node process, which never contacts the analytics service. */
  readonly isDesktopShell: boolean;
  readonly isMacAppStoreBuild: boolean;
  readonly isMicrosoftStoreBuild: boolean;
  /** The per-user data folder. It exists. */
  readonly dataDir: string;
  readonly documentsDir: string | null;
  /** Where the front end and `build-identity.json` are shipped. */
  readonly resourcesDir: string;
  readonly secureStorage: SecureStorage;
  /** The operating system's locale and region, as far as the shell knows them. */
  systemLocale(): { locale: string | null; region: string | null };
  /** False when another process already runs on this data folder. Held until the process ends. */
  acquireInstanceLock(): boolean;
  openExternal(url: string): Promise<void>;
  /** Lets whoever sits at this machine name a backup to restore. Null when they name none. */
  chooseRestoreFile(): Promise<string | null>;
  showErrorBox(title: string, message: string): void;
  /** Resolves once a raster surface can be opened. */
  whenRasterRendererReady(): Promise<void>;
  openRasterSurface(events: RasterSurfaceEvents): RasterSurface;
  printToPdf(job: PdfJob): Promise<Buffer>;
}

let current: Host | undefined;

/** Called by the entry point, before anything else. */
export function setHost(implementation: Host): void {
  current = implementation;
}

export function host(): Host {
  if (!current) throw new Error('No host has been set');
  return current;
}
