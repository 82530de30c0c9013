/*
 * Checks which agents get a tool, how the Antigravity tool turns a model's input into a task, and
 * how the run's result becomes an answer. A fake agent keeps the tasks it is given, so a test can
 * call the tool and then compare what reached `runTask`.
 */
import { expect, test } from 'vitest'
import { buildExternalAgentsNamespace, type ExternalAgents } from './external-agents.ts'

type Antigravity = NonNullable<ExternalAgents['antigravity']>

/** Notes its tasks, and ends each of them at once. */
function startAgent(enabled = true) {
  const tasks: Parameters<Antigravity['runTask']>[0][] = []
  // Only `getConfig` and `runTask` exist here, which is all that the tool builder touches. The
  // double cast hides from the compiler that the rest of the manager is absent.
  const agent = {
    getConfig: () => ({ enabled, authMode: 'api_key' }),
    runTask: async (task: (typeof tasks)[number]) => {
      tasks.push(task)
      const ids = { subagentId: 'ext_agy_1', agentSessionId: null }
      return { ...ids, ok: false, status: 'failed', error: 'No quota', cwd: '/p', reply: '' } as const
    },
  } as unknown as Antigravity
  return { agent, tasks }
}

test('only agents that are switched on have a tool', () => {
  const [on, off] = [startAgent().agent, startAgent(false).agent]
  expect(buildExternalAgentsNamespace({ antigravity: off })).toBeUndefined()
  const namespace = buildExternalAgentsNamespace({ antigravity: on })
  expect(namespace?.tools.map(({ name }) => name)).toEqual(['delegate_antigravity'])
  expect(namespace?.instructions).toContain('delegates: external_agents.delegate_antigravity (Google Antigravity). ')
})

test('a call hands on what makes sense, and answers with what is known', async () => {
  const { agent, tasks } = startAgent()
  const [tool] = buildExternalAgentsNamespace({ antigravity: agent })?.tools ?? []
  const call = async (input: object) =>
    tool?.execute({ ...input }, { sessionID: 'ses_1', cwd: '/p', signal: new AbortController().signal })
  // `XHIGH` differs in case from the listed effort, and 1 is neither a flag nor text, so both are
  // dropped. `toEqual` treats keys set to undefined as absent.
  const answer = await call({ prompt: ' Mend it ', effort: 'XHIGH', executionMode: 'plan', worktree: 1 })
  expect(tasks).toEqual([
    {
      prompt: 'Mend it',
      description: 'Antigravity delegate',
      parentSessionId: 'ses_1',
      cwd: '/p',
      executionMode: 'plan',
    },
  ])
  expect(answer).toEqual({
    text: expect.stringMatching(/^\{\n {2}"ok": false,\n[\s\S]*"agySessionId": null,[\s\S]*"error": "No quota"\n\}$/),
    metadata: { subagentId: 'ext_agy_1', status: 'failed', runtime: 'antigravity-acp' },
  })
  // The two words become booleans, while other text stays as a branch name. The slice below skips
  // the task of the first call.
  for (const worktree of ['false', 'true', 'tidy', true]) await call({ prompt: 'Mend it', worktree })
  expect(tasks.slice(1).map(({ worktree }) => worktree)).toEqual([false, true, 'tidy', true])
  await expect(call({ prompt: ' ' })).rejects.toThrow('delegate_antigravity requires a non-empty `prompt`.')
})
