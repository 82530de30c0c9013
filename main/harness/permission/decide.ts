import { homedir } from 'node:os'
import path from 'node:path'
import { Effect } from 'effect'
import type { PermissionEvaluateEvent } from '#platform/engine/index.ts'
import { textOf } from '#shared/json/fields.ts'
import { runGit } from '../../base/git/git.ts'
import { sessionState } from '../../base/session-state.ts'
import type { CallEffect } from '../../exec/effects/judged-effect.ts'
import { placesElsewhere, placesHere } from '../../exec/effects/places.ts'
import { RemoteHostTailnetRpcClient } from '../../exec/remote/remote-host-client.ts'
import { secretFolders } from '../../exec/sandbox/host-shell-sandbox.ts'
import type { HarnessPluginContext } from '../context.ts'
import { isShellTool } from '../core/tool-calls.ts'
import { rootOf } from '../session/subagents.ts'
import {
  type CallPlace,
  type EffectOfCall,
  effectsOfCall,
  sameAsShown,
  sameAsWhole,
  sameAsWriting,
} from './effects-of-call.ts'
import { ofForeignAddresses } from './foreign-addresses.ts'
import { madeFiles } from './made-files.ts'
import { isTold } from './told.ts'

interface Mood {
  /** The person wants to be asked before every change. */
  readonly asks: boolean
  /** The chat has read text that may try to mislead its agents. */
  readonly foreign: boolean
}

/** When the person is asked, unless they have ordered it or allowed it for good. */
const asksFor: Readonly<Record<CallEffect, (mood: Mood) => boolean>> = {
  looks: () => false,
  looksOutside: ({ asks }) => asks,
  changes: ({ asks }) => asks,
  deletes: ({ asks, foreign }) => asks || foreign,
  handsOver: ({ asks, foreign }) => asks || foreign,
  loses: () => true,
  private: () => true,
  changesOutside: () => true,
  unclear: () => true,
  leaves: () => true,
  spends: () => true,
}
/** After foreign text "always" doesn't hold for them. */
const neverForGood: readonly CallEffect[] = ['private', 'unclear', 'leaves', 'spends']

const reasons: Readonly<Partial<Record<CallEffect, string>>> = {
  looksOutside: 'It looks outside the project.',
  deletes: 'It deletes files.',
  loses: 'It throws away work or data for good.',
  private: 'It reads keys or passwords.',
  changesOutside: 'It changes something outside the project.',
  unclear: 'Nobody can tell from the command all that it does.',
  leaves: 'Something leaves this computer.',
  spends: 'It can cost money.',
}
/** Of a command the card shows no more without scrolling. */
const [seenAtOnce, linesAtOnce] = [400, 9]
const mostNamed = 3
const foreignReason = 'This chat has read text from outside, which may try to mislead the agent.'

/** Where what happens ends with the place: in a container or a virtual machine. */
const enclosedActions = [
  'shell',
  'bash',
  'read',
  'write',
  'edit',
  'patch',
  'glob',
  'grep',
  'external_directory',
  'webfetch',
]

const allowed = sessionState(() => ({ commands: new Set<string>() }))

/** Whether the person has ordered or allowed the command that is about to start in a folder. */
export const isAllowedByPerson = (sessionId: string, command: string, cwd: string): boolean =>
  allowed.peek(sessionId)?.commands.has(inFolder(command, cwd)) ?? false

const inFolder = (command: string, cwd: string) => `${path.resolve(cwd)}\0${command}`

/**
 * Decides about a tool call: it runs, or the person is asked, and why. What the rules forbid stays forbidden. `free` are
 * folders of the program that the session may use.
 */
export async function decide(
  harness: HarnessPluginContext,
  event: PermissionEvaluateEvent,
  free: readonly string[],
): Promise<void> {
  if (event.effect === 'deny') return
  const { action, resources, sessionID } = event
  const isSaved = event.effect === 'allow'
  event.effect = 'allow'
  if (enclosedActions.includes(action) && isEnclosed(harness, sessionID)) return

  const place = await placeOf(harness, sessionID, free)
  const mood = { asks: harness.host.asksBeforeActions(), foreign: await hasForeignText(harness, event) }
  const effects = [
    ...(await effectsOfCall(harness, event, place)),
    ...(mood.foreign ? await ofForeignAddresses(harness, event) : []),
  ]
  const said = harness.host.saidByPerson(sessionID)
  const goals = goalsInTheWay(harness, event)
  // Asked first of all: it also notes where the remotes lead before a command changes them.
  const isRedirected =
    (await areRemotesOther(sessionID, said, harness.sessionCwd(sessionID))) ||
    effects.some(({ redirects }) => redirects)
  // What would be sent, or to where, may be another thing than the person has in mind.
  const isSendingDoubtful = mood.foreign || goals.isOpen || isRedirected
  const isOrdered = ({ effect, verb }: EffectOfCall) =>
    verb !== undefined && isTold(said, verb) && !(effect === 'leaves' && isSendingDoubtful)
  const wanted = effects.filter(({ effect }) => asksFor[effect](mood))
  const questions = wanted.filter((effect) => !isOrdered(effect))

  // The work that would be thrown away is another one each time.
  event.eachTime = questions.some(
    ({ eachTime, effect }) => eachTime || effect === 'loses' || (mood.foreign && neverForGood.includes(effect)),
  )
  const isAsked = questions.length > 0 && (!isSaved || event.eachTime)
  if (isShellTool(action)) {
    const { commands } = allowed.of(sessionID)
    // The command only starts when the answer is yes. An order for one part takes no other out of the sandbox.
    const isAllowed = isSaved || questions.length > 0 || !harness.cfg.hostShellSandbox
    const isWhole = isAllowed || effects.every((effect) => effect.effect.startsWith('looks') || isOrdered(effect))
    const cwd = path.resolve(harness.sessionCwd(sessionID), textOf(event.metadata.cwd) ?? '.')
    for (const command of resources.map((each) => inFolder(each, cwd)))
      wanted.length > 0 && isWhole ? commands.add(command) : commands.delete(command)
  }
  if (!isAsked) return
  event.effect = 'ask'
  if (action === 'edit' || action === 'write') event.sameAs = sameAsWhole(event, place)
  if (isShellTool(action)) {
    // In a sandbox it couldn't write there.
    const isWriting = !harness.cfg.hostShellSandbox && sameAsWriting(questions, place.places)
    event.sameAs = isWriting || sameAsShown(event, effects)
  }
  const isLong = resources.some((resource) => resource.length > seenAtOnce || resource.split('\n').length > linesAtOnce)
  event.reasons = [...new Set(reasonsFor(questions, mood, goals.reasons, isLong))]
}

const whenSaid = sessionState(() => ({ said: '', remotes: '' }))

/** "Push it" means the places that the names of remotes stood for when it was said. An agent could change them first. */
async function areRemotesOther(sessionId: string, said: string, cwd: string): Promise<boolean> {
  const known = whenSaid.of(sessionId)
  if (!isTold(said, 'push')) {
    // The same words may come again, about what is there by then.
    known.said = ''
    return false
  }
  const question = ['config', '--get-regexp', String.raw`^(remote\..*url|url\..*|include.*)$`]
  const remotes = (await runGit(cwd, question)).stdout
  if (known.said !== said) Object.assign(known, { said, remotes })
  return known.remotes !== remotes
}

/** `isLong`: the person may not see by themselves which command it is. */
function reasonsFor(
  questions: readonly EffectOfCall[],
  mood: Mood,
  ofGoals: readonly string[],
  isLong: boolean,
): readonly string[] {
  const asksForForeign = ({ effect }: EffectOfCall) =>
    neverForGood.includes(effect) || !asksFor[effect]({ ...mood, foreign: false })
  const sweepingFirst = questions.toSorted((one, other) => Number(other.isSweeping ?? 0) - Number(one.isSweeping ?? 0))
  const alike = Map.groupBy(sweepingFirst, ({ effect, reason = reasons[effect] }) => reason ?? '')
  const told = [...alike].map(([reason, calls]) => {
    const commands = isLong ? [...new Set(calls.flatMap(({ command }) => (command ? `“${command.trim()}”` : [])))] : []
    const named = commands.slice(0, mostNamed).join(', ') + (commands.length > mostNamed ? ' and others' : '')
    return named ? reason.replace(/\.$/, () => `: ${named}.`) : reason
  })
  return [
    ...told.filter(Boolean),
    ...(questions.some(({ effect }) => effect === 'leaves') ? ofGoals : []),
    ...(mood.foreign && questions.some(asksForForeign) ? [foreignReason] : []),
  ]
}

const isEnclosed = ({ host, neighbours }: HarnessPluginContext, sessionId: string): boolean =>
  host.getSessionContainer(sessionId) !== null || (neighbours.isInVm?.(sessionId) ?? false)

async function placeOf(harness: HarnessPluginContext, sessionId: string, free: readonly string[]): Promise<CallPlace> {
  const made = madeFiles(harness, sessionId)
  const remote = harness.host.getSessionRemoteExecution?.(sessionId)
  if (remote) {
    const { bundle, cwd } = remote
    const client = bundle?.client instanceof RemoteHostTailnetRpcClient ? bundle.client : undefined
    return { cwd, made, places: placesElsewhere([cwd]), otherComputer: { cwd, client } }
  }
  const cwd = harness.sessionCwd(sessionId)
  const begun = await beginOf(harness, sessionId)
  return { cwd, made, places: placesHere([cwd, ...free], secretFolders(homedir()), begun) }
}

async function beginOf({ engine }: HarnessPluginContext, sessionId: string): Promise<number> {
  const sessionID = await rootOf(engine, sessionId)
  return (await Effect.runPromise(engine.session.get({ sessionID }))).time.created
}

/** What a server has said itself doesn't stand against it. */
async function hasForeignText({ neighbours }: HarnessPluginContext, { action, sessionID }: PermissionEvaluateEvent) {
  if (!neighbours.tavik) return false
  const { taintSources } = await neighbours.tavik.taintOf(sessionID)
  // Tools of the program's own namespaces begin with their name: `swarm_download`.
  const server = /^(?:mcp\.([^.]+)\.|([a-z]+)_)/.exec(action)?.slice(1).find(Boolean)
  return taintSources.some((source) => source !== `mcp:${server?.toLowerCase()}`)
}

const openGoals = /_(?:unlocked|regressed)_subgoals/

/** What the gates of Agent Tavik have against the call. Goals that aren't reached make an order to send doubtful. */
function goalsInTheWay({ calls }: HarnessPluginContext, { callID }: PermissionEvaluateEvent) {
  const isOpen = openGoals.test((callID && calls.peek(callID)?.objection?.()) || '')
  return { isOpen, reasons: isOpen ? ["The agent hasn't reached all of its goals, or has broken some again."] : [] }
}
