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
import { type ApiRequest, bodyOf, param } from '../http/request.ts';
import { router } from '../http/router.ts';

const manage = requirePermission('kitchen.stations.manage');

export const kitchenStationRoutes = router([
  ['GET', '/', manage, () => ({ kitchenStations: listActiveStations() })],
  ['GET', '/:id', manage, (req) => ({ kitchenStation: describeStation(param(req, 'id')) })],
  ['POST', '/', manage, (req) => created(createStation(bodyOf(req)))],
  ['PUT', '/:id', manage, (req) => editStation(param(req, 'id'), bodyOf(req))],
  ['PUT', '/:id/users', manage, (req) => ({ users: replaceStationUsers(param(req, 'id'), bodyOf(req)) })],
  ['DELETE', '/:id', manage, deleteStation],
]);

function deleteStation(req: ApiRequest) {
  deactivateStation(param(req, 'id'));
  return { message: 'Kitchen station deleted' };
}
