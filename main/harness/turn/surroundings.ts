/*
 * Collects what a session's prompt says about its surroundings, and decides when the beginning of
 * that prompt is written anew. What readSurroundings gives goes into writeOpening, which returns
 * it together with a baseline; mustBeginAnew later compares that baseline with the one on the
 * session state. Cloud models get everything in the system text, local ones get the changeable
 * sections as an opening of the first message. Neighbours that are absent contribute empty text.
 */
import { smallWindow } from '#shared/models/small-window.ts'
import type { HarnessPluginContext } from '../context.ts'
import type { ContextState } from '../core/harness-session.ts'
import { resolveTimeZone } from '../core/time-zone.ts'
import { resolveAgentProfile } from '../prompt/agent-profile.ts'
import { buildCloudSystemPrompt } from '../prompt/cloud-prompt.ts'
import { buildLocalOpening } from '../prompt/local-prompt.ts'
import { modelDisplayLabel } from '../prompt/model-label.ts'
import { dateIn } from '../prompt/session-date.ts'
import { captureGitSnapshotSection } from '../prompt/workspace-sections.ts'
import { writeMcpCatalogFiles } from '../results/mcp-catalog.ts'
import { conversationFolder } from '../tools/conversation-folder.ts'
import { failingTo } from './failing-to.ts'
import type { ChosenTools } from './offered-tools.ts'
import { landmarksOf, localSystemPrompt, repositoriesOf } from './prompt-prefix.ts'
import { type FrozenOpening, turnMemory } from './turn-memory.ts'
import type { TurnRequest } from './turn-request.ts'

export interface Surroundings {
  readonly chosen: ChosenTools
  /** What may be told and change from request to request. */
  readonly now: ContextState
  /** Other coding agents that are switched on. */
  readonly delegates: readonly string[]
}

/** Tools for rare occasions, of which the model learns elsewhere. */
const notAdvertised = ['execute_batch', 'delegate_agent']

/**
 * An auxiliary request gets the time zone and the date, and empty strings for the rest. The
 * catalogue is told just when the gateway is 'whole', and is given the names the model needn't
 * find there: its own tools and those of notAdvertised.
 */
export async function readSurroundings(
  harness: HarnessPluginContext,
  { isAuxiliary, sessionID }: TurnRequest,
  { gateway, tools }: ChosenTools,
): Promise<ContextState> {
  const { cfg, host, neighbours } = harness
  const hasMemory = cfg.memoryTools && !isAuxiliary
  const place = { projectRoot: conversationFolder(harness, sessionID), sessionId: sessionID }
  const timezone = resolveTimeZone(host.getTimezone())
  return {
    activeMemory: hasMemory
      ? await failingTo('', 'memory', async () => (await neighbours.memory?.buildActiveMemorySection(place)) ?? '')
      : '',
    pinnedContext: isAuxiliary ? '' : host.getPinnedContext(),
    timezone,
    date: dateIn(timezone),
    dynamicCatalog:
      gateway === 'whole' && !isAuxiliary
        ? (neighbours.dynamicTools?.buildCatalogSection({ known: [...Object.keys(tools), ...notAdvertised] }) ?? '')
        : '',
  }
}

/** Whether the session's prompt has to begin anew: at first, after a compaction, and for another kind of model. */
export function mustBeginAnew(harness: HarnessPluginContext, { contextTier, model, sessionID }: TurnRequest): boolean {
  // Without a baseline the comparison of providers already differs, so the line after it can read
  // the baseline without a check. The last comparison is by identity: a baseline that was
  // replaced, even by an equal one, or a memory that holds no opening yet makes the prompt begin
  // anew.
  const { frozenPrefixBaseline: baseline } = harness.sessionState(sessionID)
  return (
    !harness.cfg.prefixFreeze ||
    baseline?.providerId !== model.providerID ||
    baseline.contextTier !== contextTier ||
    turnMemory.of(sessionID).frozen?.baseline !== baseline
  )
}

/** Writes how the session's prompt begins from now on. */
export async function writeOpening(
  harness: HarnessPluginContext,
  turn: TurnRequest,
  { chosen, now: told }: Surroundings,
  hasDelegates: boolean,
): Promise<FrozenOpening> {
  const { contextTier, contextTokens, cwd, isLocal, model, sessionID } = turn
  const state = harness.sessionState(sessionID)
  // A local model whose window is no larger than smallWindow goes without the git section; a cloud
  // model gets it at any size.
  const isGitTold = harness.cfg.gitSnapshot && !(isLocal && contextTokens <= smallWindow)
  // The snapshot and the local prompt don't need each other, so they are made side by side. The
  // cloud prompt has to wait, because the snapshot is part of its text.
  const [gitSnapshotSection, localPrompt] = await Promise.all([
    isGitTold ? captureGitSnapshotSection(cwd) : '',
    isLocal ? localSystemPrompt(harness, turn) : undefined,
  ])
  // A turn may work in a worktree instead of the session's folder. The state then keeps the
  // snapshot it had.
  if (state.cwd === cwd) state.staticGitSnapshotSection = gitSnapshotSection
  return {
    baseline: {
      providerId: model.providerID,
      contextTier,
      customSysPrompt: localPrompt ?? (await cloudSystemPrompt(harness, turn, told, chosen, gitSnapshotSection)),
      includeDelegateAgentTool: hasDelegates,
    },
    told,
    opening: isLocal ? openingOf(turn, told, gitSnapshotSection) : '',
  }
}

/**
 * Depends on nothing but its arguments. The git section comes separately, since readSurroundings
 * doesn't gather it.
 */
export const openingOf = ({ contextTokens }: TurnRequest, told: ContextState, gitSnapshotSection: string): string =>
  buildLocalOpening({
    contextTokens,
    date: told.date,
    gitSnapshotSection,
    pinnedContext: told.pinnedContext,
    activeMemorySection: told.activeMemory,
    dynamicCatalogSection: told.dynamicCatalog,
  })

async function cloudSystemPrompt(
  harness: HarnessPluginContext,
  turn: TurnRequest,
  told: ContextState,
  { gateway, tools }: ChosenTools,
  gitSnapshotSection: string,
): Promise<string> {
  const { cfg, folders, neighbours } = harness
  const { contextTokens, cwd, model, role, sessionID } = turn
  const state = harness.sessionState(sessionID)
  // Sections kept on the state are used again, also when they are empty, as ?? passes over null
  // and undefined but not over "". The stores may be undefined, and then both store folders are
  // left out below.
  const [landmarkSection, multiRepoSection, stores] = await Promise.all([
    state.staticLandmarkSection ?? landmarksOf(harness, cwd),
    state.staticMultiRepoSection ?? repositoriesOf(harness, cwd),
    failingTo(undefined, 'stores', () => harness.mountedStores(sessionID)),
  ])
  if (state.cwd === cwd)
    Object.assign(state, { staticLandmarkSection: landmarkSection, staticMultiRepoSection: multiRepoSection })
  // The profile's answer counts only together with situationalRoutingPrompt; with that switched
  // off, the prompt on reverts is off too.
  const { includeNoRevertsPrompt } = resolveAgentProfile({
    providerID: model.providerID,
    modelID: model.id,
    contextTokens,
    agentRole: role,
  })
  // Tools behind the gateway are named in the prompt beside the direct ones, and a name that
  // occurs twice counts once. One namespace keeps its bare names; in others a tool `find` of the
  // namespace `docs` becomes `docs_find`.
  const behindGateway = gateway === 'whole' ? (neighbours.dynamicTools?.listNamespaces() ?? []) : []
  const text = buildCloudSystemPrompt({
    cwd,
    modelIdentity: modelDisplayLabel(model.providerID, model.id),
    tools: new Set([
      ...Object.keys(tools),
      ...behindGateway.flatMap((namespace) =>
        namespace.tools.map(({ toolName }) =>
          namespace.namespace === 'vantrel' ? toolName : `${namespace.namespace}_${toolName}`,
        ),
      ),
    ]),
    cloudSandbox: process.env.VX_CLOUD_SANDBOX === '1',
    terminalsDir: folders.ofSession(sessionID).terminals,
    sessionStoreDir: stores?.store.files,
    personalStoreDir: stores?.personalStore.files,
    situationalRoutingPrompt: cfg.situationalRoutingPrompt,
    toolEfficiencyPrompt: cfg.toolEfficiencyPrompt,
    includeNoRevertsPrompt: cfg.situationalRoutingPrompt && includeNoRevertsPrompt,
    dynamicCatalogSection: told.dynamicCatalog,
    multiRepoSection,
    gitSnapshotSection,
    landmarkSection,
    pinnedContext: told.pinnedContext,
    activeMemorySection: told.activeMemory,
  })
  // Without freezing, mustBeginAnew is true for every request, so the text may name the zone
  // itself.
  return cfg.prefixFreeze ? text : `${text}\n\nTimezone: ${told.timezone}`
}

/** Describes the tools behind the gateway in files of the session. */
export async function projectCatalogue(
  { folders, neighbours, sessionState }: HarnessPluginContext,
  { sessionID }: TurnRequest,
  { dynamicCatalog = '' }: ContextState,
): Promise<void> {
  const state = sessionState(sessionID)
  // The whole catalogue text serves as its own digest. It is noted before the files are written,
  // so one text leads to one attempt, and requests that follow with the same catalogue return
  // here.
  if (dynamicCatalog === state.lastProjectedMcpDigest) return
  state.lastProjectedMcpDigest = dynamicCatalog
  const namespaces = neighbours.dynamicTools?.exportProjectedNamespaces() ?? []
  if (namespaces.length === 0) return
  await failingTo(undefined, 'project-mcp-catalog', () =>
    writeMcpCatalogFiles(folders.ofSession(sessionID).mcps, namespaces),
  )
}
