import {
  createStation,
  deactivateStation,
  describeStation,
  editStation,
  listActiveStations,
  replaceStationUsers,
} from '../../shop/kitchen/stations.ts';
import { created } from '../http/answer.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { type ApiRequest, bodyOf, idOf } from '../http/request.ts';
import { router } from '../http/router.ts';

const manage = requirePermission('kitchen.stations.manage');

export const kitchenStationRoutes = router([
  ['GET', '/', manage, () => ({ kitchenStations: listActiveStations() })],
  ['GET', '/:id', manage, (req) => ({ kitchenStation: describeStation(idOf(req)) })],
  ['POST', '/', manage, (req) => created(createStation(bodyOf(req)))],
  ['PUT', '/:id', manage, (req) => editStation(idOf(req), bodyOf(req))],
  ['PUT', '/:id/users', manage, (req) => ({ users: replaceStationUsers(idOf(req), bodyOf(req)) })],
  ['DELETE', '/:id', manage, deleteStation],
]);

function deleteStation(req: ApiRequest) {
  deactivateStation(idOf(req));
  return { message: 'Kitchen station deleted' };
}
