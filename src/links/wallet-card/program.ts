import { type Fields, fieldsOf, isList, isOneOf } from '../../rules/fields.ts';
import { stampsPerReward } from '../../shop/customers/stamps/balances.ts';
import { getStampSettings, isLoyaltyEnabled } from '../../shop/settings/loyalty.ts';
import { requestService, type WalletCardConfig, WalletCardError } from './service.ts';

const CARD_TYPES = ['stamp', 'cashback', 'reward'] as const;

/** The chosen card program, with each value as the service gave it. */
export type WalletCardInfo = Partial<Record<'program_id' | 'program_type' | 'stamps_required' | 'title', unknown>>;

type WalletCardBlock = { code: 'stamps_off' | 'bonus_off' } | { code: 'stamp_mismatch'; pos: number; card: unknown };

/** The program with this id, whatever its status; without an id, the only active one. */
export async function fetchWalletCardInfo(config: WalletCardConfig, programId: string): Promise<WalletCardInfo> {
  const programs = recordsOf((await requestService(config, '/api/v1/programs')).data);
  const [chosen, another] = programs
    .filter((program) => isOneOf(CARD_TYPES, program.type))
    .filter((program) => (programId ? program.id === programId : program.status === 'active'));
  if (!chosen || (another && !programId)) {
    throw new WalletCardError(programId ? 'program_not_found' : 'program_required', 400);
  }
  const { id, type, stamps_required, title } = chosen;
  return { program_id: id, program_type: type, stamps_required, title };
}

/** The entries of a list in one of the service's answers. */
export function recordsOf(data: unknown): Fields[] {
  return isList(data) ? data.map(fieldsOf) : [];
}

/** A card program that differs from the till's loyalty settings would show the guest wrong progress and gifts. */
export function walletCardBlock(info: WalletCardInfo | null): WalletCardBlock | null {
  if (!info) return null;
  if (info.program_type !== 'stamp') return isLoyaltyEnabled() ? null : { code: 'bonus_off' };
  const settings = getStampSettings();
  if (!settings.enabled) return { code: 'stamps_off' };
  const pos = stampsPerReward(settings);
  return info.stamps_required === pos ? null : { code: 'stamp_mismatch', pos, card: info.stamps_required };
}
