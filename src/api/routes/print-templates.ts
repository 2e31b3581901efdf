import { listMerchantPrintTemplates } from '../../printers/templates/lookups.ts';
import {
  activateMerchantPrintTemplate,
  archiveMerchantPrintTemplate,
  createMerchantPrintTemplate,
  getMerchantPrintTemplatePayload,
  publicTemplate,
  rollbackMerchantPrintTemplate,
  updateMerchantPrintTemplate,
} from '../../printers/templates/store.ts';
import { exportMerchantPrintTemplateFile, importMerchantPrintTemplateFile } from '../../printers/templates/transfer.ts';
import { attachment, created } from '../http/answer.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { type ApiRequest, bodyOf, idOf, userIdOf } from '../http/request.ts';
import { requestLimit } from '../http/request-limit.ts';
import { type Handler, router } from '../http/router.ts';

const view = requirePermission('print-templates.view');
const manage = requirePermission('print-templates.manage');
const writeLimit = requestLimit({ limit: 60 });

export const printTemplateRoutes = router(
  [
    ['GET', '/', view, () => ({ templates: listMerchantPrintTemplates().map(publicTemplate) })],
    ['POST', '/', writeLimit, manage, adding(createMerchantPrintTemplate)],
    ['POST', '/import', writeLimit, manage, adding(importMerchantPrintTemplateFile)],
    ['PUT', '/:id', writeLimit, manage, putTemplate],
    ['POST', '/:id/activate', writeLimit, manage, advancing(activateMerchantPrintTemplate)],
    ['POST', '/:id/archive', writeLimit, manage, advancing(archiveMerchantPrintTemplate)],
    ['POST', '/:id/rollback', writeLimit, manage, advancing(rollbackMerchantPrintTemplate)],
    ['GET', '/:id/payload', view, (req) => getMerchantPrintTemplatePayload(idOf(req))],
    ['GET', '/:id/export', writeLimit, manage, getExport],
  ],
  { failures: { logAs: '[Print Templates] Internal error:' } },
);

function adding(add: typeof createMerchantPrintTemplate): Handler {
  return (req) => created({ template: publicTemplate(add(bodyOf(req), userIdOf(req))) });
}

function advancing(step: typeof activateMerchantPrintTemplate): Handler {
  return (req) => ({ template: publicTemplate(step(idOf(req), userIdOf(req))) });
}

function putTemplate(req: ApiRequest) {
  return { template: publicTemplate(updateMerchantPrintTemplate(idOf(req), bodyOf(req), userIdOf(req))) };
}

function getExport(req: ApiRequest) {
  const { fileName, json } = exportMerchantPrintTemplateFile(idOf(req));
  return attachment({ fileName, contentType: 'application/json; charset=utf-8', content: json });
}
