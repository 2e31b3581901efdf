/*
 * Answers a paired display with its feed, identifying it by a bearer token in the Authorization
 * header. The token is verified before the feed is built, and no-store keeps the answer out of
 * caches.
 */
import { refuse } from '../../rules/refusal.ts';
import { buildDisplayFeed } from '../../shop/kitchen/customer-display/feed.ts';
import { touchDisplayToken, verifyDisplayToken } from '../../shop/kitchen/customer-display/tokens.ts';
import { Answer } from '../http/answer.ts';
import type { ApiRequest } from '../http/request.ts';
import { requestLimit } from '../http/request-limit.ts';
import { router } from '../http/router.ts';

/** `requireAuth` lets the feed through without a session, so the display token is its only check. */
export const customerDisplayFeedRoutes = router([['GET', '/feed', requestLimit({ limit: 120 }), getFeed]]);

function getFeed(req: ApiRequest) {
  const token = req.get('authorization')?.match(/^Bearer (.*)$/)?.[1] ?? '';
  const tokenId = verifyDisplayToken(token.trim()) ?? refuse(401, 'Display not paired');
  const feed = buildDisplayFeed({ cursor: req.query.cursor });
  // Comes after the feed is built, so a request that fails on the way there leaves the token
  // untouched.
  touchDisplayToken(tokenId);
  return new Answer(200, feed, { 'Cache-Control': 'no-store' });
}
