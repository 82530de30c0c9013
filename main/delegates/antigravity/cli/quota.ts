/*
 * Asks the agent's program for its usage and turns the answer into buckets, one for each model
 * group and window. The probe runs the program once, gives its output to the parser, and looks for
 * a denial only when no bucket came out or the run failed. Other failures give an empty list, so
 * callers can't tell them from a report without limits. The last function then searches such a
 * list for a bucket that blocks a model.
 */
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import type { AntigravityQuotaBucket } from '#shared/contracts/antigravity-status.ts'
import { listOf, numberOf, parseRecord, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import type { AntigravityLaunchEnv } from './launch-environment.ts'
import { isAntigravityAccessDenied } from './sign-in-errors.ts'

/**
 * Going over the time or the 2 MiB of output makes the call reject, so it ends in the catch below.
 */
const limits = { timeout: 30_000, maxBuffer: 2 * 1024 * 1024, windowsHide: true }

/** How much the person may still use. `denied`: the maker's service doesn't know them. */
export async function probeAntigravityQuota(
  binaryPath: string,
  { args, env }: AntigravityLaunchEnv,
): Promise<readonly AntigravityQuotaBucket[] | 'denied'> {
  try {
    const { stderr, stdout } = await promisify(execFile)(binaryPath, ['usage', '--json', ...args], { ...limits, env })
    const buckets = parseAntigravityUsage(stdout)
    // Buckets win over wording: a report that has some is never taken for a denial, whatever
    // stderr says.
    return buckets.length === 0 && isAntigravityAccessDenied(`${stdout}\n${stderr}`) ? 'denied' : buckets
  } catch (error) {
    return isAntigravityAccessDenied(error) ? 'denied' : []
  }
}

export function parseAntigravityUsage(report: string): AntigravityQuotaBucket[] {
  const told = parseRecord(report)
  if (!told || (told.status ?? 'SUCCESS') !== 'SUCCESS') return []
  // The groups may lie under `command.data`, `data`, `command` or at the top, since each step
  // falls back to the level before.
  const command = recordOf(told.command) ?? told
  const data = recordOf(command.data) ?? command
  return listOf(data.groups, recordOf).flatMap((group) =>
    listOf(group.buckets, recordOf).flatMap((bucket) => {
      // " Weekly " becomes `weekly`; a bucket with another window is dropped.
      const window = windows.find((known) => known === textOf(bucket.window)?.trim().toLowerCase())
      if (!window) return []
      const resetsAtMs = Date.parse(trimmedTextOf(bucket.reset_time) ?? '')
      // A fraction of 1.2 becomes 1 and -0.1 becomes 0. A missing one counts as 1, so that silence
      // doesn't block a model; an unreadable reset time becomes null, which counts below as not
      // yet reset.
      return {
        modelGroup: trimmedTextOf(group.name)?.toLowerCase() ?? 'default',
        bucketName: textOf(bucket.name) ?? window,
        window,
        remainingFraction: Math.min(1, Math.max(0, numberOf(bucket.remaining_fraction) ?? 1)),
        resetsAtMs: Number.isNaN(resetsAtMs) ? null : resetsAtMs,
        disabled: bucket.disabled === true,
      }
    }),
  )
}

const windows = ['5h', 'weekly'] as const

/** The limit that keeps a model from working now. Without a model any does, since the agent chooses by itself. */
export function findExhaustedBucket(
  buckets: readonly AntigravityQuotaBucket[],
  model: string | undefined,
): AntigravityQuotaBucket | undefined {
  // Every text includes the empty one, so without a model each group matches.
  const name = model?.toLowerCase() ?? ''
  return buckets.find(
    ({ disabled, modelGroup, remainingFraction, resetsAtMs }) =>
      (name.includes(modelGroup) || modelGroup.includes(name)) &&
      (disabled || remainingFraction <= 0) &&
      (resetsAtMs === null || resetsAtMs > Date.now()),
  )
}
