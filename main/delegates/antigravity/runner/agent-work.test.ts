/*
 * Runs one turn through an `AgentWork` and checks the joined reply and the tool events.
 */
import { expect, test } from 'vitest'
import type { AcpAgentRunnerEvent } from '../runner-events.ts'
import { AgentWork } from './agent-work.ts'

test('tells messages and quick steps apart as the agent does', () => {
  const events: AcpAgentRunnerEvent[] = []
  const work = new AgentWork({ emit: (event) => events.push(event), files: { takeDiff: () => '' } })
  const say = (messageId: string, text: string) =>
    work.hear({ sessionUpdate: 'agent_message_chunk', messageId, content: { type: 'text', text } })
  work.beginTurn()
  say('m1', 'Eno')
  say('m1', 'ugh.')
  // Already completed in its first update, so a single `tool_call` must yield both `started` and
  // `completed`.
  const call = { toolCallId: 't', title: 'ls', kind: 'execute', status: 'completed' }
  work.hear({
    sessionUpdate: 'tool_call',
    ...call,
    content: [{ type: 'content', content: { type: 'text', text: 'a.txt' } }],
  })
  say('m2', 'All is tidy.')
  // The tool has closed by now, so this adds no third event.
  work.endTurn('failed')
  // Chunks of `m1` join directly; the new id `m2` brings the blank line.
  expect(work.reply).toBe('Enough.\n\nAll is tidy.')
  const tools = events.flatMap((event) => (event.kind === 'tool' ? [event.tool] : []))
  expect(tools).toMatchObject([{ status: 'started' }, { status: 'completed', outputText: 'a.txt' }])
})
