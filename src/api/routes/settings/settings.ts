import { isOfflineMode } from '../../../platform/offline-mode.ts';
import { isAvailableBillTemplate, upgradeBillTemplateValue } from '../../../printers/templates/selection.ts';
import { getChargeDefinitions, saveChargeDefinitions } from '../../../shop/settings/charges.ts';
import { getDiscountSettings, saveDiscountSettings } from '../../../shop/settings/discount.ts';
import { getLoyaltySettings, saveLoyaltySettings } from '../../../shop/settings/loyalty.ts';
import { getOrderNumbering, saveOrderNumbering } from '../../../shop/settings/numbering.ts';
import { switchOfflineMode } from '../../../shop/settings/offline-switch.ts';
import {
  getKdsSettings,
  readPosPreferences,
  readPosSortSettings,
  saveKdsSettings,
  savePosPreferences,
} from '../../../shop/settings/preferences.ts';
import { savePrintingSettings } from '../../../shop/settings/printing.ts';
import { listPublicSettings, readPublicSetting } from '../../../shop/settings/read-settings.ts';
import {
  getBusinessSettings,
  getTaxSettings,
  saveBusinessSettings,
  saveTaxSettings,
  type TaxIdRules,
} from '../../../shop/settings/store-profile.ts';
import { writeSetting } from '../../../shop/settings/write-setting.ts';
import { resolveTaxIdFormat, validateTaxRegistrationNumber } from '../../../shop/tax/registration.ts';
import { permissionGuard, requireAnyPermission, requirePermission } from '../../http/permission-guards.ts';
import { type ApiRequest, bodyOf, param, userOf } from '../../http/request.ts';
import { failing, router } from '../../http/router.ts';
import { billTemplateCatalogue } from './bill-templates.ts';
import { settingsReadRateLimit as readLimit, settingsWriteRateLimit as writeLimit } from './limits.ts';

const view = requirePermission('settings.view');
const manage = requirePermission('settings.manage');

// Whoever works the till needs these few settings, with or without the right to see the rest.
const viewBusiness = permissionGuard(['settings.view', 'bills.read', 'bills.print', 'bills.generate'], 'settings.view');
const viewTill = requireAnyPermission('settings.view', 'orders.read', 'orders.create');
const viewCharges = requireAnyPermission('settings.view', 'orders.create', 'bills.discount.apply');
const viewCardRule = requireAnyPermission('settings.view', 'payments.take', 'orders.create', 'bills.read');

const taxIds: TaxIdRules = { resolveTaxIdFormat, validateTaxRegistrationNumber };

const OFFLINE_MODE_FAILURES = { logAs: '[API] Offline mode update failed:' };

/** It ends in `/:key`, so every other router under the same path must be mounted ahead of it. */
export const settingsRoutes = router([
  ['GET', '/business', viewBusiness, () => getBusinessSettings(taxIds)],
  ['PUT', '/business', manage, (req) => saveBusinessSettings(bodyOf(req), taxIds)],
  ['GET', '/tax', view, () => getTaxSettings(taxIds)],
  ['PUT', '/tax', requirePermission('tax-configuration.manage'), (req) => saveTaxSettings(bodyOf(req), taxIds)],
  ['GET', '/loyalty', view, getLoyaltySettings],
  ['PUT', '/loyalty', manage, (req) => saveLoyaltySettings(bodyOf(req))],
  ['GET', '/discount', view, getDiscountSettings],
  ['PUT', '/discount', manage, (req) => saveDiscountSettings(bodyOf(req))],
  ['GET', '/kds', view, getKdsSettings],
  ['PUT', '/kds', manage, (req) => saveKdsSettings(bodyOf(req))],
  ['GET', '/pos-sort', readLimit, viewTill, readPosSortSettings],
  ['GET', '/pos-preferences', readLimit, viewTill, readPosPreferences],
  ['PUT', '/pos-preferences', writeLimit, manage, (req) => savePosPreferences(req.body)],
  ['GET', '/order-numbering', view, getOrderNumbering],
  ['PUT', '/order-numbering', manage, (req) => saveOrderNumbering(bodyOf(req))],
  ['GET', '/charges', readLimit, viewCharges, () => ({ charges: getChargeDefinitions() })],
  ['PUT', '/charges', writeLimit, manage, putCharges],
  ['GET', '/orders_layout', readLimit, viewTill, () => settingAnswer('orders_layout')],
  ['GET', '/offline-mode', view, offlineModeAnswer],
  [
    'PUT',
    '/offline-mode',
    writeLimit,
    requirePermission('offline-mode.manage'),
    failing(OFFLINE_MODE_FAILURES, putOfflineMode),
  ],
  [
    'GET',
    '/card_transaction_id_required',
    readLimit,
    viewCardRule,
    () => settingAnswer('card_transaction_id_required'),
  ],
  ['GET', '/', view, () => ({ settings: listPublicSettings() })],
  ['GET', '/bill-templates', requirePermission('print-templates.view'), billTemplateCatalogue],
  ['PUT', '/printing', writeLimit, requirePermission('printers.manage'), putPrinting],
  ['GET', '/:key', readLimit, view, (req) => settingAnswer(param(req, 'key'))],
  ['PUT', '/:key', writeLimit, manage, putSetting],
]);

function settingAnswer(key: string) {
  return { setting: readPublicSetting(key) };
}

function putSetting(req: ApiRequest) {
  const context = { role: userOf(req).role, availableBillTemplate };
  return { setting: writeSetting(param(req, 'key'), bodyOf(req).value, context) };
}

function availableBillTemplate(value: unknown): string | null {
  return isAvailableBillTemplate(value) ? upgradeBillTemplateValue(value) : null;
}

function putCharges(req: ApiRequest) {
  const { charges = req.body } = bodyOf(req);
  return { charges: saveChargeDefinitions(charges) };
}

function putPrinting(req: ApiRequest) {
  return { settings: savePrintingSettings(req.body) };
}

function offlineModeAnswer() {
  return { offline_mode: isOfflineMode() };
}

function putOfflineMode(req: ApiRequest) {
  switchOfflineMode(bodyOf(req).offline_mode);
  return offlineModeAnswer();
}
