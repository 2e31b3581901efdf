/** Marker values of shifts, closures and drawer movements. Stored rows contain them, so never change one. */

/** Stamped as `cash_session_id` on cash activity outside any shift, so that no later shift can claim it by its time. */
export const NO_CASH_SESSION_ID = 0;

/** Begins the note of a shift that the system closed, whose drawer nobody counted. */
export const AUTO_CLOSE_NOTE_PREFIX = 'System auto-close';

/** The reason of the pay-in that a shift close writes when more cash went out than came in. */
export const CHANGE_USED_REASON = 'Taken from change money';

export const MOVEMENT_TYPES = ['opening_float', 'pay_in', 'pay_out', 'safe_drop'] as const;

export type MovementType = (typeof MOVEMENT_TYPES)[number];
