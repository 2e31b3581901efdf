import { isGeneratedPrintLanguage, type PrintLanguage } from '../../../print/labels/catalogue.ts';
import { ASIAN_SEEDS } from './data/asian.ts';
import { EUROPEAN_SEEDS } from './data/european.ts';
import { REGIONAL_SEEDS } from './data/regional.ts';
import type { LanguageSeed } from './language-seed.ts';

/** Every language in which a shop can print has starting data. Filipino menus are written in English. */
const SEEDS: Readonly<Record<PrintLanguage, LanguageSeed>> = {
  ...EUROPEAN_SEEDS,
  ...ASIAN_SEEDS,
  ...REGIONAL_SEEDS,
  fil: EUROPEAN_SEEDS.en,
};

export function seedFor(language: unknown): LanguageSeed {
  return SEEDS[resolveSeedLanguage(language)];
}

/** Codes match exactly, so "zh-TW" and "pt-BR" get English. */
function resolveSeedLanguage(language: unknown): PrintLanguage {
  return isGeneratedPrintLanguage(language) ? language : 'en';
}
