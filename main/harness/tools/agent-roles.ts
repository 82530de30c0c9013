import type { AgentRecord, PermissionRule } from '#platform/engine/index.ts'
import type { HarnessPluginContext } from '../context.ts'
import { coordinatorSystem, exploreSystem, pastChatSystem, verifySystem } from './role-prompts.ts'

/** An agent for one kind of work. */
interface Role extends Pick<AgentRecord, 'name' | 'description' | 'mode'> {
  /** All that it may call by itself, in the order in which it is told. */
  readonly tools: readonly string[]
  /** Of the transcripts' folder. Without one it has that of every agent. */
  readonly system?: (projectsRoot: string) => string
}

const roles: Readonly<Record<string, Role>> = {
  explore: {
    name: 'Explore',
    description:
      'Fast read-only codebase scout restricted strictly to [read, glob, grep]. Use across >= 5 unfamiliar subsystems.',
    mode: 'subagent',
    tools: ['read', 'read_pdf', 'glob', 'grep'],
    system: () => exploreSystem,
  },
  past_chat: {
    name: 'Past Chat Explorer',
    description:
      'Fast read-only transcript archaeologist restricted strictly to [search_conversations, read, grep] on sanitized .jsonl mirrors.',
    mode: 'subagent',
    tools: ['search_conversations', 'read', 'grep'],
    system: pastChatSystem,
  },
  verify: {
    name: 'Clean-Room Verifier',
    description:
      'Independent clean-room verifier restricted strictly to [read, glob, grep, shell] (zero file mutations) for `/goal` and Coordinator Phase 4.',
    mode: 'subagent',
    tools: ['read', 'read_pdf', 'glob', 'grep', 'shell'],
    system: () => verifySystem,
  },
  worker: {
    name: 'Implementation Worker',
    description:
      'Focused implementation subagent with full Tier-1 coding tools and optional isolated `worktree` execution.',
    mode: 'subagent',
    tools: [
      ...['read', 'read_pdf', 'edit', 'write', 'patch', 'glob', 'grep', 'shell', 'todowrite'],
      ...['get_dynamic_tools', 'call_dynamic_tool'],
    ],
  },
  coordinator: {
    name: 'Coordinator',
    description:
      '4-phase multi-agent orchestrator restricted strictly to [subagent, question, todowrite, read, glob, grep] with zero direct mutations.',
    mode: 'all',
    tools: ['subagent', 'question', 'todowrite', 'read', 'read_pdf', 'glob', 'grep'],
    system: () => coordinatorSystem,
  },
}

/** What an agent of this role may call by itself; undefined for those that aren't restricted. */
export const toolsOfRole = (role: string): readonly string[] | undefined =>
  Object.hasOwn(roles, role) ? roles[role]?.tools : undefined

export const defineAgentRoles = ({ engine, folders }: HarnessPluginContext) =>
  engine.agent.transform((agents) => {
    for (const [id, { name, description, mode, ...role }] of Object.entries(roles)) {
      agents.update(id, (agent) => {
        Object.assign(agent, { name, description, mode, permissions: rulesOf(id, role.tools) })
        if (role.system) agent.system = role.system(folders.projectsRoot)
      })
    }
  })

/**
 * The last rule that fits decides, and the usual ones stand before these. So a role gets no rule that would let it do more
 * than whoever starts it: what lies outside the folder is asked for as ever.
 */
function rulesOf(id: string, tools: readonly string[]): PermissionRule[] {
  const rule = (action: string, effect: PermissionRule['effect']) => ({ action, resource: '*', effect })
  if (id === 'worker') return [rule('subagent', 'deny'), rule('question', 'deny')]
  return [rule('*', 'deny'), ...tools.map((tool) => rule(tool, 'allow')), rule('external_directory', 'ask')]
}
