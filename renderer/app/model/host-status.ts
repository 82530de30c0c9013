/*
 * Decodes what the host tells of model providers, the Claude delegate and benchmark tasks.
 * `statusReader` joins a test for the kind of record with a table of field readers: a value that
 * fails the test gives null, and in one that passes, a bad field gets its fallback. It is a
 * function declaration, so the constants above it can call it while the module loads. The
 * delegate's settings are picked by hand instead, since they lie under longer names among other
 * preferences.
 */
import type { ClaudeDelegateStatus, ErgoStatus, FireworksStatus, SubqStatus } from '#shared/contracts/status.ts'
import type { TBenchTaskSummary } from '#shared/contracts/tbench.ts'
import { booleanOf, type JsonRecord, numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import { FIREWORKS_WIRE_MODEL } from '#shared/models/model-ids.ts'
import {
  count,
  flag,
  list,
  maybeFlag,
  maybeText,
  number,
  numberOrNull,
  oneOf,
  type Reader,
  recordReader,
  textOrNull,
  trimmed,
} from '../../base/readers.ts'
import type { ClaudeDelegateSettings } from './providers.ts'

/** Reads what the host tells of providers and delegates. Null when it is no such status. */

const endpoint = {
  configured: flag(),
  reachable: flag(),
  latencyMs: numberOrNull,
  error: textOrNull,
  checkedAtMs: number(),
}

/**
 * Either field is enough, and it has to be of the right type: `{ model: 'm' }` gives null, `{
 * configured: true }` a status in which the rest is filled in.
 */
export const decodeErgoStatus = statusReader<ErgoStatus>(
  (told) => textOf(told.url) !== undefined || booleanOf(told.configured) !== undefined,
  {
    ...endpoint,
    url: trimmed(),
    model: textOrNull,
    backend: textOrNull,
    gpus: numberOrNull,
    specK: numberOrNull,
    maxCtx: numberOrNull,
    hasApiKey: flag(),
  },
)

export const decodeSubqStatus = statusReader<SubqStatus>(
  (told) => textOf(told.baseUrl) !== undefined || booleanOf(told.configured) !== undefined,
  { ...endpoint, baseUrl: trimmed(), model: trimmed('subq-savant-latest') },
)

export const decodeFireworksStatus = statusReader<FireworksStatus>(
  (told) => booleanOf(told.configured) !== undefined || booleanOf(told.hasApiKey) !== undefined,
  {
    ...endpoint,
    baseUrl: trimmed(),
    model: trimmed('deepseek-v4p1-flash-1017-ultrafast'),
    wireModel: trimmed(FIREWORKS_WIRE_MODEL),
    maxCtx: number(1_048_576),
    hasApiKey: flag(),
    keySource: oneOf(['desktop_secret', 'env', 'engine_auth', 'none'], 'none'),
  },
)

/**
 * Used for the status and for the settings, so that both fall back to the local login in the same
 * way.
 */
const authMode = oneOf(['local_cli', 'api_key'], 'local_cli')

export const decodeClaudeDelegateStatus = statusReader<ClaudeDelegateStatus>(
  (told) => booleanOf(told.enabled) !== undefined || booleanOf(told.ready) !== undefined,
  {
    enabled: flag(),
    configured: flag(),
    ready: flag(),
    binaryPath: textOrNull,
    detectedVersion: textOrNull,
    minMcpInitializeVersionMet: flag(),
    authMode,
    hasApiKey: flag(),
    hasLocalCliAuth: flag(),
    activeRuns: count,
    error: textOrNull,
    checkedAtMs: number(),
  },
)

/** Reads the delegate's settings among those that the host keeps. */
export function decodeClaudeDelegateSettings(value: unknown): ClaudeDelegateSettings | null {
  const prefs = recordOf(value)
  // This flag shows whether the delegate's settings are there at all. Without a boolean the answer
  // is null and not a disabled delegate.
  const enabled = booleanOf(prefs?.claudeDelegateEnabled)
  if (!prefs || enabled === undefined) return null
  // A missing budget becomes 0 and so takes the same way as 0 and negative ones, to 5 dollars.
  const budget = numberOf(prefs.claudeDelegateMaxBudgetUsd) ?? 0
  return {
    enabled,
    binaryPath: trimmed()(prefs.claudeDelegateBinaryPath),
    authMode: authMode(prefs.claudeDelegateAuthMode),
    model: trimmed()(prefs.claudeDelegateModel),
    permissionMode: oneOf(['default', 'acceptEdits', 'plan'], 'default')(prefs.claudeDelegatePermissionMode),
    maxBudgetUsd: budget > 0 ? budget : 5,
    worktreeByDefault: flag()(prefs.claudeDelegateWorktreeByDefault),
  }
}

/** `isStatus` tells a status from any other record. */
function statusReader<Status extends object>(
  isStatus: (told: JsonRecord) => boolean,
  fields: { readonly [Name in keyof Status]-?: Reader<Status[Name]> },
) {
  // Built once for each kind of status, and not again for every value.
  const read = recordReader(fields)
  return (value: unknown): Status | null => {
    const told = recordOf(value)
    return told && isStatus(told) ? read(told) : null
  }
}

/** Reads the catalogue of Terminal-Bench tasks. */
export const decodeTBenchTaskOptions: Reader<readonly TBenchTaskSummary[]> = list((value) => {
  // `readTask` is declared further down. That works because it is reached only when a list is
  // decoded, after the module has loaded. A task without a slug is dropped.
  const task = readTask(value)
  return task.slug ? task : null
})

/**
 * A suite that isn't known counts as `custom`, so its tasks stay in the catalogue.
 */
const readTask = recordReader<TBenchTaskSummary>({
  slug: trimmed(),
  suite: oneOf(['tb4', 'tb2', 'custom'], 'custom'),
  suiteLabel: trimmed(),
  category: maybeText,
  difficulty: maybeText,
  description: maybeText,
  hasPrebuiltImage: maybeFlag,
})
