import { readFileSync } from 'node:fs'
import path from 'node:path'
import { parseRecord, recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import { statsOf } from '../../../base/files/stats-of.ts'

const mostBytes = 1024 * 1024

/**
 * The model that a helper of the agent has really used, which only its own log tells. Read at once, since the end of the
 * helper is told with it; it takes a few milliseconds.
 */
export function readAntigravityTranscript(home: string | undefined, conversationId: string): string | undefined {
  // An id is no path.
  if (!home || !/^[\w-]+$/.test(conversationId)) return undefined
  for (const folder of [path.join(home, 'antigravity-acp'), home]) {
    const file = path.join(folder, 'brain', conversationId, '.system_generated', 'logs', 'transcript.jsonl')
    const about = statsOf(file)
    const model = about?.isFile() && about.size <= mostBytes && findPlannerResponseModel(readFileSync(file, 'utf8'))
    if (model) return model
  }
  return undefined
}

/** The last one that has planned. */
function findPlannerResponseModel(transcript: string): string | undefined {
  for (const line of transcript.split('\n').reverse()) {
    const record = line.includes('PLANNER_RESPONSE') ? parseRecord(line) : undefined
    const step = recordOf(record?.step) ?? record
    if (trimmedTextOf(step?.type ?? record?.type) !== 'PLANNER_RESPONSE') continue
    const response = recordOf(step?.plannerResponse) ?? step
    const model = [response?.model, response?.executedModel, step?.model, record?.model]
      .map(trimmedTextOf)
      .find(Boolean)
    if (model) return model
  }
  return undefined
}
