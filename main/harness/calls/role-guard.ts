import path from 'node:path'
import type { ToolCallEvent } from '#platform/engine/index.ts'
import { isInside, realPathOf } from '../../exec/workspace/paths.ts'
import { pathArgument } from '../core/tool-calls.ts'
import type { CallScene } from './call-scene.ts'

/** For subagents: nobody watches them, and the next level is for whoever started them. */
const neverByGateway = ['subagent', 'question']

/** Why an agent that does one kind of work may not make this call. */
export async function roleRefusal(
  { harness, role, roleTools }: CallScene,
  event: ToolCallEvent,
): Promise<string | undefined> {
  if (!roleTools) return
  const { tool } = event
  // The list is for what the model calls itself: what the gateway may reach is more.
  const isInner = harness.calls.isInner(event.id)
  const isAllowed = isInner ? !neverByGateway.includes(tool) : roleTools.includes(tool)
  if (!isAllowed) {
    return `Tool "${tool}" is prohibited for specialist agent "${role}". Allowed tools: [${roleTools.join(', ')}].`
  }
  if (role !== 'past_chat' || (tool !== 'read' && tool !== 'grep')) return
  const root = await realPathOf(harness.folders.projectsRoot)
  const file = await realPathOf(path.resolve(root, pathArgument(event.input)))
  if (!isInside(root, file)) {
    return `Refused: past_chat agent may only read/grep sanitized .jsonl transcript mirrors under "${root}" (attempted: "${file}").`
  }
  event.input.path = file
}
