import { deleteRecipe, getRecipeByProduct, listRecipes, saveRecipe } from '../../shop/stock/recipes.ts';
import type { FailurePolicy } from '../http/failures.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { type ApiRequest, bodyOf, param } from '../http/request.ts';
import { router } from '../http/router.ts';

const manage = requirePermission('supplies.manage');

const FAILURES: FailurePolicy = {
  refused: ({ diagnosis }) => (diagnosis.facts ? 'hb.backend.recipe.save.invalid_component' : undefined),
};

export const recipeRoutes = router(
  [
    ['GET', '/', manage, () => ({ recipes: listRecipes() })],
    ['GET', '/product/:productId', manage, (req) => ({ recipe: getRecipeByProduct(param(req, 'productId')) })],
    ['PUT', '/product/:productId', manage, (req) => ({ recipe: saveRecipe(param(req, 'productId'), bodyOf(req)) })],
    ['DELETE', '/product/:productId', manage, removeRecipe],
  ],
  { failures: FAILURES },
);

function removeRecipe(req: ApiRequest) {
  deleteRecipe(param(req, 'productId'));
  return { success: true };
}
