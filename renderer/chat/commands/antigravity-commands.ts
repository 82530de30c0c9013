/*
 * Carries requests to the Antigravity delegate through the host and turns what comes back into one
 * state for the page. `askAntigravity` runs the `Ask` command, which calls the host by name, while
 * `antigravityChanged` listens on the bridge for events that nobody asked for. Both hand the raw
 * record to `readState`, so replies and events are decoded by the same rules.
 */
import { Effect } from 'effect'
import { command, subscription } from '#platform/page/index.ts'
import {
  type AntigravityDelegateStatus,
  decodeAntigravityDelegateStatus,
} from '#shared/contracts/antigravity-status.ts'
import type { AntigravityDelegateCalls, AntigravityDelegateConfig } from '#shared/ipc/calls/antigravity-delegate.ts'
import { type JsonRecord, recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import { flag, oneOf, recordReader, trimmed } from '#shared/json/readers.ts'
import { type CallFields, callByName } from '../../host-bridge/ask-host.ts'
import { getIdeBridge } from '../../host-bridge/ide-bridge.ts'

export interface AntigravityState {
  readonly status: AntigravityDelegateStatus
  readonly config: AntigravityChoices
}

/** Its settings, as far as the page shows them. */
export type AntigravityChoices = Pick<
  AntigravityDelegateConfig,
  'binaryPath' | 'model' | 'effort' | 'executionMode' | 'gcpProject' | 'worktreeByDefault' | 'autoResumeAfterUsageLimit'
>

export interface AntigravityAnswer {
  /** Null when the host doesn't tell. */
  readonly state: AntigravityState | null
  /** Why it went wrong, or "". */
  readonly error: string
}

const Ask = command<{ name: string; said: JsonRecord }, AntigravityAnswer>(
  'settings/AskAntigravity',
  ({ name, said }) =>
    Effect.map(callByName(name, said), (reply) => {
      // Read even from a failed reply, because its status may hold the reason when the reply has
      // no error text of its own.
      const state = readState(reply)
      return { state, error: reply.ok ? '' : (trimmedTextOf(reply.error) ?? reasonOf(state?.status)) }
    }),
)

/** Why it isn't ready. While it is off, nobody looks for its program. */
function reasonOf(status: AntigravityDelegateStatus | undefined): string {
  // Only an explicit `false` counts as off. A status that is undefined goes on to the general
  // sentence below, and so does one whose error is an empty string.
  if (status?.enabled === false) return 'Antigravity is switched off.'
  return status?.error || 'The program did not answer.'
}

export const askAntigravity = <Name extends keyof AntigravityDelegateCalls>(
  name: Name,
  said: CallFields<Name> & object,
) => Ask({ name, said: said as JsonRecord })

/** What changes by itself, such as the end of a sign-in, and what other windows change. */
export const antigravityChanged = subscription<AntigravityState>('settings/AntigravityChanged', (emit) =>
  getIdeBridge()?.onIdeEvent?.((event) => {
    const told = recordOf(event)
    // Events of another kind, and those whose status can't be decoded, give null and are not
    // passed on.
    const state = told?.kind === 'antigravity_delegate_status' ? readState(told) : null
    if (state) emit(state)
  }),
)

function readState({ antigravityDelegateStatus, prefs }: JsonRecord): AntigravityState | null {
  const status = decodeAntigravityDelegateStatus(antigravityDelegateStatus)
  // Without a readable status there is no state, even if settings came along. Missing settings
  // don't have that effect: they are read as an empty record.
  return status && { status, config: readChoices(prefs) }
}

/** Among all settings they have longer names. */
const readChoices = (prefs: unknown) => {
  const ofAgent = Object.entries(recordOf(prefs) ?? {}).flatMap(([name, value]) => {
    // Strips the prefix and lowers the next letter: `antigravityDelegateGcpProject` splits into
    // `G` and `cpProject` and becomes `gcpProject`. Names that don't match are dropped.
    const own = /^antigravityDelegate([A-Z])(\w*)$/.exec(name)
    return own ? [[`${own[1]?.toLowerCase()}${own[2]}`, value]] : []
  })
  return readConfig(Object.fromEntries(ofAgent))
}
const readConfig = recordReader<AntigravityChoices>({
  binaryPath: trimmed(),
  model: trimmed(),
  effort: oneOf(['', 'low', 'medium', 'high', 'xhigh', 'max'], ''),
  executionMode: oneOf(['default', 'accept-edits', 'auto', 'plan'], 'auto'),
  gcpProject: trimmed(),
  worktreeByDefault: flag(),
  autoResumeAfterUsageLimit: flag(),
})
