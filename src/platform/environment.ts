/** Every environment variable that the register reads. `docs/configuration.md` says what each one does. */
type Variable =
  | 'APPIMAGE'
  | 'CI'
  | 'E2E_TASK_LOCAL_PORTS'
  | 'ELECTRON_RUN_AS_NODE'
  | 'FLATPAK_ID'
  | 'GOOGLE_DRIVE_CLIENT_ID'
  | 'GOOGLE_DRIVE_CLIENT_SECRET'
  | 'HARBRIN_ALLOW_DEV_CLOUD_RECOVERY'
  | 'HARBRIN_TEST_VERBOSE'
  | 'JWT_SECRET'
  | 'KDS_PORT'
  | 'MAS_BUILD'
  | 'MIREL_API_RATE_LIMIT_PER_ADDRESS'
  | 'MIREL_API_RATE_LIMIT_PER_CLIENT'
  | 'MIREL_AUTH_RATE_LIMIT_MAX'
  | 'MIREL_CLOUD_SERVER_URL'
  | 'MIREL_COMPANION_APP_URL'
  | 'MIREL_E2E_DB_PATH'
  | 'MIREL_E2E_HIDDEN_WINDOW'
  | 'MIREL_E2E_PID_FILE'
  | 'MIREL_E2E_SKIP_OPTIONAL_NETWORK'
  | 'MIREL_E2E_USER_DATA_DIR'
  | 'MIREL_MATRIX_OFFLINE'
  | 'MIREL_OPEN_DEVTOOLS'
  | 'MIREL_ORDER_WRITE_RATE_LIMIT_MAX'
  | 'MIREL_POSTHOG_DEV'
  | 'MIREL_POSTHOG_DEV_HOST'
  | 'MIREL_POSTHOG_DEV_TOKEN'
  | 'MIREL_SETTINGS_READ_RATE_LIMIT_MAX'
  | 'MIREL_SETTINGS_WRITE_RATE_LIMIT_MAX'
  | 'MIREL_TELEMETRY_DEV'
  | 'MIREL_TELEMETRY_URL'
  | 'MIREL_WHATSAPP_FAST_DELAY'
  | 'MIREL_WHATSAPP_LOG_LEVEL'
  | 'MIREL_WHATSAPP_SOCKET_DISABLED'
  | 'MIREL_WHATSAPP_VERSION_URL'
  | 'NODE_ENV'
  | 'npm_package_version'
  | 'PATH'
  | 'PELLIC_CLOUD_URL'
  | 'PELLIC_CONFIG_DIR'
  | 'PELLIC_HOSTED'
  | 'PELLIC_SETUP_TOKEN'
  | 'PELLIC_SUPPORT_RELAY_URL'
  | 'PORT'
  | 'RASTER_RENDER_TIMEOUT_MS'
  | 'SERVER_APP_PORT'
  | 'SNAP';

/** The variable's current value; an empty one counts as unset. */
export function envText(name: Variable): string | undefined {
  return process.env[name] || undefined;
}

/** True only for exactly "1". */
export function envFlag(name: Variable): boolean {
  return envText(name) === '1';
}

/** The leading decimal integer of the value, or the fallback when there is none or it is below the minimum. */
export function envInteger(name: Variable, fallback: number, minimum = 1): number {
  const value = Number.parseInt(envText(name) ?? '', 10);
  return value >= minimum ? value : fallback;
}
