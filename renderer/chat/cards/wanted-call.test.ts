import { expect, test } from 'vitest'
import type { ActivityItem } from '#shared/contracts/chat-session.ts'
import { message } from '../../app/update/tell.fixture.ts'
import { wantedCall } from './wanted-call.ts'

const call = (command: string): ActivityItem => ({ id: command, kind: 'command', command, running: true })
const request = { id: 'p', sessionId: 's', action: 'external_directory', resources: ['/etc/*'], message: '' }

test.each([
  [['Write /etc/hosts'], 'Write a file outside the project folder?', ['/etc/hosts']],
  [['cat ../notes.txt'], 'Run a command outside the project folder?', ['cat ../notes.txt']],
  [['Read a.txt', 'Read /etc/hosts'], 'Read a file outside the project folder?', ['/etc/hosts']],
  // Either may be meant, and only one of them is allowed.
  [['Read /etc/hosts', 'Write /etc/passwd'], 'Work outside the project folder?', ['/etc/*']],
  [[], 'Work outside the project folder?', ['/etc/*']],
])('while %j runs, the person is asked "%s"', (commands, title, targets) => {
  const reply = message('a', 'assistant', '', { streaming: true, activity: commands.map(call) })
  expect(wantedCall({ messages: [reply], subagents: [] }, request)).toEqual({ title, targets })
})

test.each([
  [{ action: 'mcp.external_agents.delegate_claude' }, 'Hand a task to Claude?', ['Tidy up']],
  [
    { action: 'x', resources: ['rm -rf $$'], message: 'It wants: rm -rf $$\nWarning: all' },
    'It wants\nWarning: all',
    null,
  ],
])('what is wanted stands in the list alone, not in "%s" too', (asked, title, targets) => {
  const activity = [call('external_agents_delegate_claude Tidy up')]
  const reply = message('a', 'assistant', '', { streaming: true, activity })
  const permission = { ...request, ...asked }
  expect(wantedCall({ messages: [reply], subagents: [] }, permission)).toEqual({
    title,
    targets: targets ?? permission.resources,
  })
})
