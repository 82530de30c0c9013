/*
 * Checks the bookkeeping between sessions, subagents and conversations on a bare context, without
 * starting an engine. The tests bind sessions and emit events, then read the result through the
 * plugin host or the folder functions. No model or database takes part, so what they see is the
 * state of the context alone.
 */
import { tmpdir } from 'node:os'
import { expect, test } from 'vitest'
import { bindConversationContainer, bindConversationRemoteExecution } from './bindings.ts'
import type { EngineHostContext, HostSubagent } from './context.ts'
import { createEngineHostContext } from './create-context.ts'
import { pluginHost } from './plugin-host.ts'
import { setConversation, setCwd } from './selection.ts'
import { bindConversation, rootSession, sessionFolder } from './sessions.ts'
import { beginActiveTurn } from './turns/active-turn.ts'
import type { ContainerBinding } from './work-places.ts'

const createHost = (): EngineHostContext =>
  createEngineHostContext(
    {
      cwd: tmpdir(),
      apiOrigin: '',
      plugins: () => [],
      // Puts both labels and the probe's answer into the text, so that the note below shows what
      // was passed on.
      describeExecutionHostChange: ({ fromLabel, toLabel, probe }) => `${fromLabel} to ${toLabel}: ${probe}`,
    },
    () => {},
  )

/**
 * Holds just the members that the walk up the tree and the folder lookup read; the cast covers the
 * rest.
 */
const addSubagent = (ctx: EngineHostContext, id: string, parentSessionId: string, directory = '') =>
  ctx.subagents.set(id, { id, parentSessionId, directory } as HostSubagent)

test('subagents work where their conversation does, in a folder of their own', async () => {
  const ctx = createHost()
  const plugins = pluginHost(ctx)
  bindConversation(ctx, 'one', 'ses_root')
  addSubagent(ctx, 'ses_child', 'ses_root', '/child')
  // Has no folder and hangs two levels below the root, so its answers must come from walking up
  // through `ses_child`.
  addSubagent(ctx, 'ses_grandchild', 'ses_child')
  const container = { hostMirrorDir: '/mirror' } as ContainerBinding
  bindConversationContainer(ctx, 'one', container)
  const remote = {
    hostId: 'x',
    hostLabel: 'Tower',
    cwd: '/far',
    bundle: { client: { stepZeroProbe: async () => 'Linux' } },
  }
  expect(await bindConversationRemoteExecution(ctx, 'one', remote)).toBe('Linux')

  expect(plugins.getSessionContainer('ses_grandchild')).toBe(container)
  expect(plugins.getSessionRemoteExecution('ses_grandchild')).toBe(remote)
  expect(plugins.resolveConversationId('ses_grandchild')).toBe('one')
  // The child has its own folder, the grandchild falls back to that of the root, the root works in
  // the container's mirror, and an unknown session gets the open folder.
  expect(['ses_child', 'ses_grandchild', 'ses_root', 'ses_other'].map((id) => sessionFolder(ctx, id))).toEqual([
    '/child',
    '/mirror',
    '/mirror',
    ctx.cwd,
  ])
  expect(ctx.conversations.get('one')?.notes).toEqual(['This Computer to Tower: Linux'])

  // Closes the tree to a ring. From `ses_child` the walk passes `ses_root` and `ses_grandchild`,
  // meets `ses_child` again and stops at the last new one instead of running forever.
  addSubagent(ctx, 'ses_root', 'ses_grandchild')
  expect(rootSession(ctx, 'ses_child')).toBe('ses_grandchild')
})

test('the folder changes only when no shown turn works in it', () => {
  const ctx = createHost()
  bindConversation(ctx, 'one', 'ses_1')
  // The blanks are trimmed; otherwise this would show another conversation, without the session
  // that has the turn.
  setConversation(ctx, ' one ')
  beginActiveTurn(ctx, 'ses_1')
  // The folder exists, so it is the running turn that refuses it.
  expect(setCwd(ctx, import.meta.dirname)).toBe(false)
  // With no conversation shown there is no active session either, and the turn, though still
  // running, no longer holds the folder.
  setConversation(ctx, '')
  // A file, a missing folder and a blank name are refused; only the real folder is taken.
  expect([import.meta.filename, '/nowhere', ' ', import.meta.dirname].map((folder) => setCwd(ctx, folder))).toEqual([
    false,
    false,
    false,
    true,
  ])
  expect(ctx.cwd).toBe(import.meta.dirname)
})

test('a session waits for the person while any of its requests is open', () => {
  const ctx = createHost()
  const { hasPendingSessionApproval } = pluginHost(ctx)
  const asked = { kind: 'permission_asked', sessionId: 's', action: 'edit', resources: [], message: '' } as const
  // Throws at each event below, and the requests must be counted all the same.
  ctx.listeners.add(() => {
    throw new Error('A listener that fails harms nobody.')
  })
  ctx.emit({ ...asked, id: 'per_1' })
  ctx.emit({ ...asked, id: 'per_2' })
  // Closes one request by its id; the other keeps the session waiting.
  ctx.emit({ kind: 'permission_replied', id: 'per_1', sessionId: 's', reply: 'once' })
  expect(hasPendingSessionApproval('s')).toBe(true)
  // A refusal is an answer, too, and closes the request like a consent.
  ctx.emit({ kind: 'permission_replied', id: 'per_2', sessionId: 's', reply: 'reject' })
  expect(hasPendingSessionApproval('s')).toBe(false)
})
