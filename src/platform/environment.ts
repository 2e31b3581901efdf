/** Every environment variable that the register reads. `docs/configuration.md` says what each one does. */
type Variable =
  | 'GOOGLE_DRIVE_CLIENT_ID'
  | 'GOOGLE_DRIVE_CLIENT_SECRET'
  | 'HARBRIN_TEST_VERBOSE'
  | 'JWT_SECRET'
  | 'KDS_PORT'
  | 'MAS_BUILD'
  | 'MIREL_API_RATE_LIMIT_PER_ADDRESS'
  | 'MIREL_API_RATE_LIMIT_PER_CLIENT'
  | 'MIREL_AUTH_RATE_LIMIT_MAX'
  | 'MIREL_E2E_DB_PATH'
  | 'MIREL_E2E_PID_FILE'
  | 'MIREL_E2E_SKIP_OPTIONAL_NETWORK'
  | 'MIREL_E2E_USER_DATA_DIR'
  | 'MIREL_MATRIX_OFFLINE'
  | 'MIREL_ORDER_WRITE_RATE_LIMIT_MAX'
  | 'MIREL_SETTINGS_READ_RATE_LIMIT_MAX'
  | 'MIREL_SETTINGS_WRITE_RATE_LIMIT_MAX'
  | 'NODE_ENV'
  | 'npm_package_version'
  | 'PATH'
  | 'PELLIC_CONFIG_DIR'
  | 'PELLIC_HOSTED'
  | 'PELLIC_SETUP_TOKEN'
  | 'PELLIC_SUPPORT_RELAY_URL'
  | 'PORT'
  | 'RASTER_RENDER_TIMEOUT_MS'
  | 'SERVER_APP_PORT';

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
