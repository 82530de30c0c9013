import { homedir } from 'node:os'
import path from 'node:path'
import type { AssistantPart, EngineSessionMessage } from '#platform/engine/index.ts'
import { type JsonRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { makeGiveWay } from '../../base/give-way.ts'
import { effectsOfCommand } from '../../exec/effects/effects-of-command.ts'
import type { CallEffect, JudgedEffect } from '../../exec/effects/judged-effect.ts'
import { placesHere } from '../../exec/effects/places.ts'
import { secretFolders } from '../../exec/sandbox/host-shell-sandbox.ts'
import { mayChangeThings } from '../../harness/core/checking-commands.ts'
import { describeToolCall, toolCallEnd } from '../events/tool-call.ts'

type ToolCall = Extract<AssistantPart, { type: 'tool' }>

export const callsIn = (message: EngineSessionMessage): ToolCall[] =>
  message.type === 'assistant' ? message.content.filter((part) => part.type === 'tool') : []

/** The other computer on which a call has changed something. Nobody keeps there what was before. */
export function changedHost({ name, state }: ToolCall): string | undefined {
  if (state.status !== 'completed') return
  const hasChanged =
    name === 'shell' ? mayChangeThings(describeToolCall(name, state.input).command) : ['write', 'edit'].includes(name)
  return hasChanged ? textOf(state.metadata?.remoteHostLabel) : undefined
}

/** Beyond the project, or nobody can tell. */
const farEffects: readonly CallEffect[] = ['changesOutside', 'leaves', 'spends', 'unclear']

/** What calls may have done where "Undo" doesn't reach, in words for people. Of what happens in a container nothing is kept. */
export async function doneBeyondUndo(
  calls: readonly ToolCall[],
  folder: string,
  isInContainer: boolean,
): Promise<string[]> {
  const places = placesHere([folder], secretFolders(homedir()))
  // What the turn has made is gone by now, with the rights that it got.
  const areThere = (files: readonly string[]) => files.some((file) => places.filesNamed(file)?.length !== 0)
  const stays = ({ changesRights, deletesBranches, effect, endangers = [], isInDatabase }: JudgedEffect) =>
    deletesBranches || isInDatabase || farEffects.includes(effect) || (changesRights && areThere(endangers))
  const reachesOut = (command: string, cwd: string) =>
    isInContainer ? mayChangeThings(command) : effectsOfCommand(command, cwd, places).some(stays)
  const giveWay = makeGiveWay()
  const done: string[] = []
  for (const { name, state } of calls) {
    await giveWay()
    if (state.status === 'streaming' || (state.status === 'error' && toolCallEnd(state).isRefused)) continue
    const { command } = describeToolCall(name, state.input)
    if (name === 'shell') {
      const hasMovedGit = 'metadata' in state && state.metadata?.hasMovedGit === true
      if (hasMovedGit || reachesOut(command, path.resolve(folder, textOf(state.input.workdir) ?? '.')))
        done.push(command)
      continue
    }
    const call = throughGateway(name, state.input)
    const remembered = state.status === 'completed' && rememberedBy(call)
    const isOfServer = 'metadata' in state && state.metadata?.mayChange === true
    if (remembered) done.push(remembered)
    else if (worksInProject(call)) done.push('what another agent has changed')
    else if (isOfServer) done.push(command.split('\n', 1)[0]!)
  }
  return [...new Set(done)]
}

interface Call {
  readonly tool: string
  readonly input: JsonRecord
}

/** The gateway names in its arguments what it calls. */
const throughGateway = (tool: string, input: JsonRecord): Call =>
  tool === 'call_dynamic_tool'
    ? { tool: textOf(input.toolName) ?? '', input: recordOf(input.arguments) ?? {} }
    : { tool, input }

/** All chats are told of it from then on. */
const rememberedBy = ({ tool, input }: Call): string | undefined =>
  /^memory_(?:remember|revise|forget)$/.test(tool) && input.scope !== 'session'
    ? `what agents remember of "${textOf(input.key) ?? ''}"`
    : undefined

/** What another agent changes in the project itself, nobody keeps. */
function worksInProject({ tool, input }: Call): boolean {
  if (tool === 'delegate_agent') return input.mode === 'in_place'
  const isPlanning = [input.executionMode, input.permissionMode].includes('plan')
  return /(?:^|_)delegate_(?:antigravity|claude)$/.test(tool) && !input.worktree && !isPlanning
}
