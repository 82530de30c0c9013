/*
 * Decides before a tool call runs whether it may, and with which tool and arguments. `beforeCall`
 * marks the call as refused, sends it through the ordered gates of `judge` and takes the mark away
 * when these end without failure. A gate refuses by failing the Effect, which skips everything
 * behind it. The gates share one event, so a renamed tool or moved path is what later gates see.
 */
import { Effect } from 'effect'
import { EngineToolError, type ToolCallEvent } from '#platform/engine/index.ts'
import { textOf } from '#shared/json/fields.ts'
import { toContainerProxyTool } from '../container/tool-names.ts'
import type { HarnessPluginContext } from '../context.ts'
import { endsByItself } from '../core/checking-commands.ts'
import { isShellTool } from '../core/tool-calls.ts'
import { validateQuestionToolCall } from '../loops/question-call.ts'
import { subagentBinding } from '../session/subagents.ts'
import { type CallScene, callScene } from './call-scene.ts'
import { fileRefusal, lockFiles, noteNews, readPdfAsText, staleRefusal } from './file-guards.ts'
import { goesThroughGateway } from './gateway-redirect.ts'
import { fillInHidden } from './hidden-text.ts'
import { lookBefore } from './note-command.ts'
import { mayCallChange } from './repeat-guards.ts'
import { roleRefusal } from './role-guard.ts'
import { countStep, stepRefusal } from './step-limits.ts'
import { forkRefusal, handOnRefusal, prepareSubagent } from './subagent-call.ts'
import { tavikRefusal } from './tavik-gates.ts'
import { moveIntoWorktree } from './worktree-paths.ts'

/** Looks at a call before it runs. It may refuse it, with a reason for the model, or change its tool and arguments. */
export const beforeCall = Effect.fnUntraced(function* (harness: HarnessPluginContext, event: ToolCallEvent) {
  // Asking for the record also marks an outer call as having inner ones, so it comes before
  // anything else.
  const facts = harness.calls.of(event.id)
  // Set in advance: when `judge` fails or is interrupted, the last line isn't reached and the call
  // stays marked.
  facts.isRefused = true
  yield* judge(callScene(harness, event, facts), event)
  facts.isRefused = false
})

/** Each step sees what the ones before it have changed. */
const judge = Effect.fnUntraced(function* (scene: CallScene, event: ToolCallEvent) {
  const { harness } = scene
  // Comes before the role check, which therefore judges the call by the name `shell`.
  if (event.tool === 'bash' && (yield* hasShell(harness))) event.tool = 'shell'

  yield* refuseFor(forkRefusal(scene, event))
  const roleReason = yield* Effect.promise(() => roleRefusal(scene, event))
  if (roleReason) harness.diag.subagentRoleViolations += 1
  yield* refuseFor(roleReason, 'role')
  // With the guard on, a question ends here and counts as no step.
  if (event.tool === 'question' && harness.cfg.degenerateQuestionGuard) return yield* judgeQuestion(scene, event)

  const worktree = subagentBinding.peek(event.sessionID)?.spawn?.worktree
  // Has to precede the file guards and locks, so that they deal with the file in the worktree and
  // not its namesake in the project.
  if (worktree) yield* Effect.promise(() => moveIntoWorktree(event, worktree))
  if (goesThroughGateway(scene, event)) return countStep(scene)
  yield* refuseFor(handOnRefusal(scene, event))

  // Both look at files of this computer, which say nothing about a container or another machine.
  if (!scene.container && !scene.isRemote) {
    yield* refuseFor(yield* Effect.promise(() => fileRefusal(scene, event)))
    yield* Effect.promise(() => readPdfAsText(scene, event))
  }
  // Calls refused further up aren't counted. The limits below already see this one.
  countStep(scene)
  scene.facts.mayChange = yield* mayCallChange(scene, event)
  yield* refuseFor(stepRefusal(scene, event))
  yield* refuseFor(yield* tavikRefusal(scene, event))

  if (event.tool === 'subagent') yield* prepareSubagent(scene, event)
  if (!scene.container) giveTime(event)
  if (!scene.isRemote) {
    yield* Effect.promise(() => lookBefore(scene, event))
    // The locks are taken before `staleRefusal` compares the file with what was last seen;
    // otherwise another call could write between the comparison and the run.
    yield* lockFiles(scene, event)
  }
  yield* refuseFor(yield* Effect.promise(() => fillInHidden(scene, event)))
  // Comes last because it gives the tool its container name, while the gates above compare the
  // plain ones.
  if (scene.container) yield* enterContainer(event)
  else if (!scene.isRemote) {
    yield* refuseFor(yield* Effect.promise(() => staleRefusal(scene, event)))
    yield* Effect.promise(() => noteNews(scene, event))
  }
})

/** The longest that the tool allows. The usual two minutes would kill many a build. */
const buildLimitMs = 600_000

function giveTime(event: ToolCallEvent): void {
  const { command, timeout } = event.input
  // A timeout of 0 counts as none, and a missing command is treated as empty text.
  if (!isShellTool(event.tool) || timeout || !endsByItself(textOf(command) ?? '')) return
  // A new object instead of a write into the old one: whoever holds the earlier arguments doesn't
  // see the added limit.
  event.input = { ...event.input, timeout: buildLimitMs }
}

/**
 * An undefined or empty reason lets the call go on. `refusedBy` keeps refusals by role apart from
 * the others.
 */
const refuseFor = (reason: string | undefined, refusedBy: 'guard' | 'role' = 'guard') =>
  reason ? Effect.fail(new EngineToolError({ message: reason, metadata: { refusedBy } })) : Effect.void

const hasShell = ({ engine }: HarnessPluginContext) =>
  Effect.map(engine.tool.list(), (tools) => tools.some(({ id, options }) => id === 'shell' && !options?.namespace))

const judgeQuestion = Effect.fnUntraced(function* ({ harness, sessionId, state }: CallScene, { input }: ToolCallEvent) {
  const isSubagentSession = yield* harness.engine.session.get({ sessionID: sessionId }).pipe(
    Effect.map(({ parentID }) => Boolean(parentID)),
    Effect.catch(() => Effect.succeed(false)),
  )
  const isAutonomousTurn = harness.host.isAutonomousTurn(sessionId)
  const offered = state.lastSentParentForkSnapshot?.tools ?? {}
  const catalogue = 'get_dynamic_tools' in offered ? harness.neighbours.dynamicTools?.listNamespaces() : undefined
  const ownTools = catalogue?.find(({ namespace }) => namespace === 'vantrel')?.tools ?? []
  // If the namespace has tools with the targets `x` and `y` and only `x` was offered, the name of
  // the tool behind `y` is passed on.
  const hiddenTools = ownTools.filter(({ targetId }) => !(targetId in offered)).map(({ toolName }) => toolName)
  const verdict = validateQuestionToolCall(input, { isSubagentSession, isAutonomousTurn, hiddenTools })
  if (verdict.allowed) return
  harness.diag.degenerateQuestionBlocks += 1
  yield* refuseFor(verdict.errorMessage)
})

/** Tools that would take the file of the same name on this computer, and what does the same inside. */
const insteadInContainer: Readonly<Record<string, string>> = { patch: '`edit` or `write`', read_pdf: '`shell`' }

function enterContainer(event: ToolCallEvent): Effect.Effect<void, EngineToolError> {
  // The check for own keys keeps a tool named like an inherited member, such as `toString`, from
  // finding an entry.
  const instead = Object.hasOwn(insteadInContainer, event.tool) ? insteadInContainer[event.tool] : undefined
  const reason = instead && `\`${event.tool}\` can't reach the container that this session works in. Use ${instead}.`
  // A tool without a counterpart in the container keeps its name.
  event.tool = toContainerProxyTool(event.tool) ?? event.tool
  return refuseFor(reason)
}
