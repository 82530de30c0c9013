import { messageOf } from '#shared/text/message-of.ts'

/** Looks something up, so that a reply can tell it. It never changes anything. */
export interface FastPathLookupProvider {
  /** As rules name it. */
  readonly id: string
  /** Only a lookup that does neither, and stays in the workspace, is let in. */
  readonly mutates: boolean
  readonly executesArbitraryShell: boolean
  readonly workspaceConfined: boolean
  execute(context: FastPathLookupContext, budgetMs: number): Promise<FastPathLookupResult>
}

export interface FastPathLookupResult {
  readonly ok: boolean
  /** For the places in the reply. */
  readonly variables: Readonly<Record<string, string>>
  readonly elapsedMs: number
  /** Why there is no answer. */
  readonly reason?: string
}

/** What lookups know of the program and of the conversation. */
export interface FastPathLookupContext {
  readonly nowMs?: number
  readonly modelId?: string
  readonly profileId?: string
  readonly appVersion?: string
  readonly mode?: 'local' | 'cloud'
  readonly localOnlyMode?: boolean
  readonly inferenceHostLabel?: string
  readonly inferenceBackend?: string
  readonly inferenceGpuName?: string
  readonly inferenceTransportLabel?: string
  readonly executionHostLabel?: string
  /** Where tools work, on whatever computer. */
  readonly executionCwd?: string
  /** Absent when the conversation works on another computer. */
  readonly cwd?: string
  readonly ledgerSummary?: { readonly goalSummary: string; readonly lockedCount: number; readonly totalCount: number }
  readonly delegatesSummary?: { readonly antigravityStatus: string; readonly claudeStatus: string }
  /** The balance that the cloud told last, in millionths of a dollar. */
  readonly creditsUsdMicros?: number
}

/** A lookup gives its variables, or the reason why it can't. */
export type Lookup = (
  context: FastPathLookupContext,
  budgetMs: number,
) => Readonly<Record<string, string>> | string | Promise<Readonly<Record<string, string>> | string>

const longestLookupMs = 150

/** No rule can make a person wait longer than that. */
export const clampLookupTimeoutMs = (timeoutMs: number): number =>
  timeoutMs > 0 && timeoutMs <= longestLookupMs ? Math.floor(timeoutMs) : longestLookupMs

/** Never fails: a lookup that does, or that takes too long, gives its reason. */
export async function runLookupWithTimeout(
  provider: FastPathLookupProvider,
  context: FastPathLookupContext,
  timeoutMs: number,
): Promise<FastPathLookupResult> {
  const budgetMs = clampLookupTimeoutMs(timeoutMs)
  const startedAt = performance.now()
  const failed = (reason: string, leastMs = 0.1) => ({
    ok: false,
    variables: {},
    reason,
    elapsedMs: Math.max(leastMs, performance.now() - startedAt),
  })
  const { promise: late, resolve } = Promise.withResolvers<FastPathLookupResult>()
  const timer = setTimeout(() => resolve(failed(`timeout_${budgetMs}ms`, budgetMs)), budgetMs)
  timer.unref()
  try {
    return await Promise.race([provider.execute(context, budgetMs), late])
  } catch (error) {
    return failed(messageOf(error))
  } finally {
    clearTimeout(timer)
  }
}
