/*
 * Holds the engine's agents in a map by id, which starts with the built-in ones and can be changed
 * through `transform`. Reading and changing work on the same map, so a change shows in the next
 * `get` or `list`.
 */
import { Effect } from 'effect'
import { EngineError } from '../contract/common.ts'
import type { AgentRecord } from '../contract/plugin.ts'
import type { Agents } from '../parts.ts'
import { compactionSystem, defaultSystem, titleSystem } from './prompts.ts'

const builtIn: readonly AgentRecord[] = [
  {
    id: 'build',
    name: 'Build',
    description: 'Works on any task in the folder.',
    mode: 'primary',
    permissions: [],
  },
  {
    id: 'general',
    name: 'General',
    description: 'Takes over a part of the work that needs several steps, such as a search or a change of its own.',
    mode: 'subagent',
    // Nobody watches a subagent, so its questions would stay open for ever.
    permissions: [{ action: 'question', resource: '*', effect: 'deny' }],
  },
  writer('title', 'Title', titleSystem),
  writer('compaction', 'Compaction', compactionSystem),
]

/** An agent of the engine's own, which only writes a text. */
function writer(id: string, name: string, system: string): AgentRecord {
  // With every action on every resource denied, such an agent is left with nothing but its answer.
  const nothing = { action: '*', resource: '*', effect: 'deny' } as const
  return { id, name, description: '', mode: 'primary', system, permissions: [nothing] }
}

export function makeAgents(): Agents {
  // The copies keep changes out of `builtIn`, so another call of makeAgents starts from the
  // original records.
  const agents = new Map(builtIn.map((agent) => [agent.id, structuredClone(agent)]))
  const update = (id: string, change: (agent: AgentRecord) => void) => {
    // An unknown id makes a new agent, which enters the map only after `change` has returned.
    const agent = agents.get(id) ?? { id, name: id, description: '', mode: 'all', permissions: [] }
    change(agent)
    agents.set(id, agent)
  }
  return {
    get: (id) => agents.get(id),
    list: () => [...agents.values()],
    transform: (change) =>
      Effect.try({
        // `change` is code from outside; what it throws becomes an EngineError of code 'invalid'.
        try: () => change({ update }),
        catch: (cause) => new EngineError({ code: 'invalid', message: `The agents can't be changed: ${cause}`, cause }),
      }),
    defaultSystem,
  }
}
