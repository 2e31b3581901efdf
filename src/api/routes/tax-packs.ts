import { errorMessage } from '../../rules/errors.ts';
import { activatePackVersion, rollBackPack } from '../../shop/tax/activation.ts';
import { ensureCountryPack } from '../../shop/tax/ensure-country.ts';
import { installCatalogVersion, reinstallPackVersion } from '../../shop/tax/installation.ts';
import { describePack, listAudit, listPacks } from '../../shop/tax/listings.ts';
import { saveManualConfig } from '../../shop/tax/manual-config.ts';
import { createOverride, removeOverride, updateOverride } from '../../shop/tax/overrides.ts';
import { tryCalculation } from '../../shop/tax/trial-calculation.ts';
import { listAvailablePacks, listPackUpdates } from '../../shop/tax/updates.ts';
import { created } from '../http/answer.ts';
import { answeredAs } from '../http/answered-as.ts';
import { leavingAtFirstWait } from '../http/database-admission.ts';
import type { FailurePolicy } from '../http/failures.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { type ApiRequest, bodyOf, param, queryText, userIdOf } from '../http/request.ts';
import { getHttpRequestSignal } from '../http/request-tracking.ts';
import { failing, router } from '../http/router.ts';

const view = requirePermission('tax-packs.view-test');
const configure = requirePermission('tax-configuration.manage');
const manage = requirePermission('tax-packs.manage');

/** Answers every error that is not a refusal with this status and the error's own message. */
function withErrorMessage(status: number, fallback: string, logAs?: string): FailurePolicy {
  return answeredAs(status, (error) => errorMessage(error) || fallback, logAs);
}

const FAILURES = {
  list: { logAs: '[Tax Packs] List failed:', message: 'Could not load tax packs' },
  audit: { logAs: '[Tax Packs] Audit load failed:', message: 'Could not load tax audit history' },
  catalog: withErrorMessage(502, 'Could not check the tax pack catalog', '[Tax Packs] Catalog fetch failed:'),
  updates: withErrorMessage(502, 'Could not check for tax plugin updates', '[Tax Packs] Update check failed:'),
  ensure: withErrorMessage(502, 'Could not install the country tax plugin'),
  manual: { message: (error) => errorMessage(error) || 'Could not save manual tax configuration' },
  install: withErrorMessage(502, 'Could not install tax pack version'),
  trial: withErrorMessage(400, 'Tax test calculation failed'),
  create: { message: 'Could not create override' },
  update: { message: 'Could not update override' },
  reset: { logAs: '[Tax Packs] Override reset failed:', message: 'Could not reset override' },
  activate: { logAs: '[Tax Packs] Activation failed:', message: 'Could not activate pack version' },
  reinstall: withErrorMessage(502, 'Could not reinstall tax plugin version'),
  rollback: { logAs: '[Tax Packs] Rollback failed:', message: 'Could not roll back tax pack' },
  detail: { logAs: '[Tax Packs] Detail load failed:', message: 'Could not load tax pack details' },
} satisfies Record<string, FailurePolicy>;

export const taxPackRoutes = router([
  ['GET', '/', view, failing(FAILURES.list, listPacks)],
  ['GET', '/audit', view, failing(FAILURES.audit, (req) => ({ audit: listAudit(queryText(req, 'limit')) }))],
  ['GET', '/catalog', view, failing(FAILURES.catalog, leavingAtFirstWait(getCatalog))],
  ['GET', '/updates', view, failing(FAILURES.updates, leavingAtFirstWait(getUpdates))],
  ['POST', '/ensure-country', configure, failing(FAILURES.ensure, leavingAtFirstWait(ensureCountry))],
  ['POST', '/manual-config', manage, failing(FAILURES.manual, (req) => saveManualConfig(bodyOf(req), userIdOf(req)))],
  ['POST', '/catalog/install', manage, failing(FAILURES.install, leavingAtFirstWait(install))],
  ['POST', '/test-calculation', view, failing(FAILURES.trial, (req) => tryCalculation(bodyOf(req)))],
  ['POST', '/overrides', manage, failing(FAILURES.create, postOverride)],
  ['PUT', '/overrides/:overrideId', manage, failing(FAILURES.update, putOverride)],
  ['DELETE', '/overrides/:overrideId', manage, failing(FAILURES.reset, deleteOverride)],
  ['POST', '/:packId/versions/:versionId/activate', manage, failing(FAILURES.activate, activate)],
  [
    'POST',
    '/:packId/versions/:versionId/reinstall',
    manage,
    failing(FAILURES.reinstall, leavingAtFirstWait(reinstall)),
  ],
  ['POST', '/:packId/rollback', manage, failing(FAILURES.rollback, rollBack)],
  ['GET', '/:packId', view, failing(FAILURES.detail, (req) => describePack(param(req, 'packId')))],
]);

function optionsOf(req: ApiRequest) {
  return {
    actorUserId: userIdOf(req),
    signal: getHttpRequestSignal(req),
    acknowledgeCommunityDisclaimer: bodyOf(req).acknowledge_community_disclaimer === true,
  };
}

function getCatalog(req: ApiRequest) {
  return listAvailablePacks(optionsOf(req));
}

function getUpdates(req: ApiRequest) {
  return listPackUpdates(optionsOf(req));
}

function ensureCountry(req: ApiRequest) {
  return ensureCountryPack(bodyOf(req).country, optionsOf(req));
}

async function install(req: ApiRequest) {
  const { pack_id, version } = bodyOf(req);
  return created({ installed: await installCatalogVersion(pack_id, version, optionsOf(req)) });
}

function postOverride(req: ApiRequest) {
  return created({ override: createOverride(bodyOf(req), userIdOf(req)) });
}

function putOverride(req: ApiRequest) {
  return { override: updateOverride(param(req, 'overrideId'), bodyOf(req), userIdOf(req)) };
}

function deleteOverride(req: ApiRequest) {
  removeOverride(param(req, 'overrideId'), userIdOf(req));
  return { message: 'Override reset to the official pack value' };
}

function activate(req: ApiRequest) {
  return activatePackVersion(param(req, 'packId'), param(req, 'versionId'), optionsOf(req));
}

async function reinstall(req: ApiRequest) {
  return { reinstalled: await reinstallPackVersion(param(req, 'packId'), param(req, 'versionId'), optionsOf(req)) };
}

function rollBack(req: ApiRequest) {
  return rollBackPack(param(req, 'packId'), userIdOf(req));
}
