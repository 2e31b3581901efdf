import type { ServiceModel, SetupProfile } from '../first-run-request.ts';
import { seedDemoRestaurant } from './demo.ts';
import { seedExpressRestaurant } from './express.ts';

/** Writes the profile's starting data, inside the caller's transaction. `language` is as the request sent it. */
export function seedSetupProfile(
  profile: SetupProfile,
  serviceModel: ServiceModel,
  language: unknown,
  countryCode: string,
): void {
  if (profile === 'express') seedExpressRestaurant(serviceModel, language);
  if (profile === 'demo') seedDemoRestaurant(serviceModel, language, countryCode);
}
