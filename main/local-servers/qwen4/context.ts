import type { DesktopPrefs } from '#shared/contracts/prefs.ts'

/** What this computer can do with the model. */
export interface HardwareVerdict {
  readonly supported: boolean
  readonly recommendedCtx: number
}

const smallest = 4096
const largest = 1_048_576
/** Room for an agent's instructions and tools, and for some work. */
const usual = 32_768

/**
 * How many tokens a conversation may have: as many as the person has chosen, else as this computer holds. A server that
 * runs may have settled for less, and then the conversation has to.
 */
export function qwen4ContextTokens(
  prefs: Pick<DesktopPrefs, 'localModelQwen4ContextTokens' | 'localModelContextTokens'>,
  hardware: HardwareVerdict | null,
  serverContext: number | null,
): number {
  const chosen = prefs.localModelQwen4ContextTokens || prefs.localModelContextTokens
  // A computer that is too small for the catalogue's models may still run one that the person has brought.
  const fitting = hardware?.supported ? hardware.recommendedCtx : usual
  const wanted = chosen > 0 ? Math.min(Math.max(Math.round(chosen), smallest), largest) : fitting
  return Math.min(wanted, serverContext || wanted)
}
