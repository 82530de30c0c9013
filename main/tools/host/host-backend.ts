/*
 * Assembles the one object through which outside agents' tools reach the program.
 * `createHostBackend` takes the program's parts as functions and optional neighbours, builds a
 * group of operations from each, and spreads them into a single backend. Sessions come first,
 * because the workspace operations create sessions through them. Which optional groups exist is
 * settled at creation, while the active folder and the person are looked up again with each
 * `whoAmI`.
 */
import { hostname } from 'node:os'
import { defaultCloudModelId } from '#shared/models/cloud-models.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import type { ConfirmCommand } from './confirm-command.ts'
import { type CommandOperations, commandOperations } from './local-command.ts'
import { type ReviewNeighbours, type ReviewOperations, reviewOperations } from './review-comments.ts'
import {
  type AgentTurns,
  agentRunner,
  type DelegateName,
  type DelegateRunner,
  delegateRunner,
  missingRunner,
} from './session-runner.ts'
import { type Harness, type SessionOperations, sessionOperations } from './sessions.ts'
import { type SwarmNeighbours, type SwarmOperations, swarmOperations } from './swarm-operations.ts'
import { type TavikControl, type TavikOperations, tavikOperations } from './tavik-operations.ts'
import { type VantrelOs, type VantrelOsOperations, vantrelOsOperations } from './vantrel-os.ts'
import { type WorkspaceOperations, workspaceOperations } from './workspaces.ts'

/**
 * What agents outside of this program can do with it. All answers are plain data that becomes JSON. What this computer
 * doesn't offer is missing, and its tools say so.
 */
export interface HostBackend
  extends WorkspaceOperations,
    SessionOperations,
    CommandOperations,
    Partial<ReviewOperations & TavikOperations & VantrelOsOperations & SwarmOperations> {
  whoAmI(): Promise<HostIdentity>
  listModels(): Promise<readonly HostModel[]>
  notifyUser(notice: { readonly title: string; readonly body: string }): Promise<{ readonly ok: true }>
  readonly quoteForeignText: HostBackendOptions['quoteForeignText']
}

export interface HostIdentity {
  /** Null when nobody is signed in. */
  readonly userId: string | null
  readonly email: string | null
  readonly organizationId: null
  readonly hostName: string
  readonly platform: NodeJS.Platform
  readonly activeWorkspacePath: string
}

export interface HostModel {
  readonly id: string
  readonly label: string
  readonly harness: Harness
}

/** The parts of the program that the backend works with. */
export interface HostBackendOptions {
  /**
   * A function, because the folder can change while the backend lives; don't keep its result.
   */
  readonly activeFolder: () => string
  /** Newest first; begins with the active one. */
  readonly recentFolders: () => readonly string[]
  /**
   * Null when nobody is signed in; `whoAmI` then answers with null for both fields.
   */
  readonly person: () => { readonly userId?: string; readonly email?: string } | null
  readonly notify: (title: string, body: string) => void
  readonly confirmCommand: ConfirmCommand
  /** What an agent says into a session as somebody else's words, which that session is careful with from then on. */
  readonly quoteForeignText: (sessionId: string, text: string) => Promise<string>
  /** Of this program's own agents: Agent Tavik's control, or `engineTurns`. */
  readonly turns: AgentTurns
  readonly tavik?: TavikControl
  readonly delegates?: Readonly<Partial<Record<DelegateName, DelegateRunner>>>
  /**
   * `activeFolder` is left out because `createHostBackend` adds its own, so reviews and the other
   * operations agree on the folder.
   */
  readonly review?: Omit<ReviewNeighbours, 'activeFolder'>
  readonly vantrelOs?: VantrelOs
  readonly swarm?: SwarmNeighbours
}

export function createHostBackend(neighbours: HostBackendOptions): HostBackend {
  const {
    activeFolder,
    confirmCommand,
    delegates = {},
    notify,
    person,
    quoteForeignText,
    review,
    swarm,
    tavik,
    turns,
    vantrelOs,
  } = neighbours
  // One runner serves both of the program's own harnesses below.
  const agents = agentRunner(turns)
  // A delegate that isn't there still gets a runner, so each harness has an entry and session code
  // needs no check for a gap.
  const outside = (name: DelegateName) => {
    const delegate = delegates[name]
    return delegate ? delegateRunner(delegate) : missingRunner(name)
  }
  // The keys are the `harness` values that `listModels` hands out.
  const runners = {
    'agent-tavik': agents,
    vantrel: agents,
    antigravity: outside('antigravity'),
    claude: outside('claude'),
  }
  const sessions = sessionOperations(runners, activeFolder)
  // Spreading an undefined neighbour adds nothing, so its methods are absent and optional calls
  // such as `getVantrelOsStatus?.()` give undefined. Later entries win over earlier ones of the
  // same name.
  return {
    ...sessions,
    ...workspaceOperations({ ...neighbours, createSession: sessions.createSession }),
    ...commandOperations(confirmCommand, activeFolder),
    ...(review && reviewOperations({ ...review, activeFolder })),
    ...(tavik && tavikOperations(tavik, confirmCommand, activeFolder)),
    ...(vantrelOs && vantrelOsOperations(vantrelOs)),
    ...(swarm && swarmOperations(swarm, confirmCommand, activeFolder)),

    async whoAmI() {
      // The defaults cover a person without an id or email as well as nobody at all.
      const { userId = null, email = null } = person() ?? {}
      const computer = { hostName: hostname(), platform: process.platform }
      // `||` also turns an empty email into null, which the default above doesn't catch.
      return { userId, email: email || null, organizationId: null, ...computer, activeWorkspacePath: activeFolder() }
    },
    async listModels() {
      // Undefined both without the delegate and when it can't list models; either way it adds no
      // entries.
      const offered = delegates.antigravity?.listModels?.() ?? []
      // The program's own two models are listed unconditionally, the others only with their
      // delegate. With no delegates the answer has two entries.
      return [
        { id: AGENT_TAVIK_MODEL_OPTION_ID, label: 'Agent Tavik', harness: 'agent-tavik' },
        { id: defaultCloudModelId, label: 'Gemini 4 Neon', harness: 'vantrel' },
        ...offered.map(({ id, label }) => ({ id, label, harness: 'antigravity' as const })),
        ...(delegates.claude ? [claudeModel] : []),
      ]
    },
    // `ok` says that the notice was handed over, not that anybody saw it: `notify` returns
    // nothing.
    async notifyUser({ title, body }) {
      notify(title || 'Vantrel', body)
      return { ok: true }
    },
    quoteForeignText,
  }
}

/**
 * Declared below its use, which works because `listModels` reads it only when called, after the
 * module has loaded.
 */
const claudeModel = { id: 'claude-sonnet-4-6', label: 'Claude Sonnet 4.6', harness: 'claude' } as const
