/*
 * Splits tests by file suffix into two Vitest projects sharing base settings.
 */
import { defineConfig } from 'vitest/config';

/**
 * `register` must exclude this, since its broader glob also matches and would run these tests
 * twice.
 */
const PEER_TESTS = '{src,tests}/**/*.peer.test.ts';

/**
 * `peers` overrides the inherited 30-second test timeout with 90.
 */
export default defineConfig({
  test: {
    silent: 'passed-only',
    testTimeout: 30_000,
    hookTimeout: 60_000,
    env: { MIREL_E2E_SKIP_OPTIONAL_NETWORK: '1' },
    projects: [
      { extends: true, test: { name: 'register', include: ['{src,tests}/**/*.test.ts'], exclude: [PEER_TESTS] } },
      { extends: true, test: { name: 'peers', include: [PEER_TESTS], testTimeout: 90_000 } },
    ],
  },
});
