/*
 * Describes the session tools as data: each entry joins a name, a text for the agent and the
 * shapes of its arguments with a `call`. A `call` reads its arguments through `args`, settles what
 * was left out and passes the request to the backend. Nothing is kept between calls, so the id of
 * a session is the only thread from creating it to messaging, waiting, reading and cancelling.
 */
import { boolean, type HostTool, number, oneOf, string, strings } from './host-tool.ts'

/**
 * Serves both the offered schema and the reading of the argument in `CreateSession`, so the two
 * can't drift apart. The names must be those of `Harness`, which select the runner.
 */
export const harnesses = ['agent-tavik', 'vantrel', 'antigravity', 'claude'] as const

export const sessionTools: readonly HostTool[] = [
  {
    name: 'ListSessions',
    description: 'Lists active and recent sessions across harnesses.',
    properties: { workspaceId: string },
    call: async (backend, args) => ({ sessions: await backend.listSessions(args.texts('workspaceId')) }),
  },
  {
    name: 'GetSessions',
    description: 'Gets current status and metadata for specified session IDs.',
    properties: { ids: strings },
    required: ['ids'],
    call: async (backend, args) => ({ sessions: await backend.getSessions(args.list('ids')) }),
  },
  {
    name: 'ListConnectedHosts',
    description:
      'Lists connected Tailscale/fleet inference and execution hosts with GPU, backend, RTT, tok/s, and readiness for Agent Tavik split routing.',
    properties: { refresh: boolean },
    // A backend may lack this method; the agent then gets an empty list instead of an error.
    call: async (backend) => ({ ok: true, hosts: (await backend.listConnectedHosts?.()) ?? [] }),
  },
  {
    name: 'CreateSession',
    description: 'Creates a new Agent Tavik, Vantrel, Google Antigravity, or Claude session in the target workspace.',
    properties: {
      workspacePath: string,
      harness: oneOf(harnesses),
      title: string,
      prompt: string,
      model: string,
      inferenceHost: string,
      executionHost: string,
      executionCwd: string,
      syncUi: boolean,
    },
    required: ['harness'],
    // Folder, title and model may stay out: `createSession` has its own fallbacks for them.
    call: (backend, args) =>
      backend.createSession({
        harness: args.choice('harness', harnesses) ?? 'vantrel',
        ...args.texts('workspacePath', 'title', 'prompt', 'model', 'inferenceHost', 'executionHost', 'executionCwd'),
        ...args.flags('syncUi'),
      }),
  },
  {
    name: 'SendSessionMessage',
    description: 'Sends a mid-turn steer or queued follow-up message to a session.',
    properties: { sessionId: string, message: string, mode: oneOf(['steer', 'queue']) },
    required: ['sessionId', 'message'],
    // Both texts are checked before the backend is asked, so an empty message never becomes a
    // prompt. Whatever isn't `steer` counts as `queue`.
    async call(backend, args) {
      const { sessionId, message } = args.texts('sessionId', 'message')
      if (!sessionId || !message) throw new Error('SendSessionMessage requires sessionId and message')
      return backend.sendSessionMessage({
        sessionId,
        message,
        mode: args.value('mode') === 'steer' ? 'steer' : 'queue',
      })
    },
  },
  {
    name: 'WaitForSessions',
    description: 'Waits up to 50 seconds for one or all specified sessions to settle.',
    properties: { sessionIds: strings, until: oneOf(['anySettled', 'allSettled']), timeoutMs: number },
    required: ['sessionIds'],
    call: (backend, args) =>
      backend.waitForSessions({
        sessionIds: args.list('sessionIds'),
        until: args.value('until') === 'anySettled' ? 'anySettled' : 'allSettled',
        timeoutMs: args.whole('timeoutMs', 30_000, 100, 50_000),
      }),
  },
  {
    name: 'ListSessionMessages',
    description: 'Paginates messages in a session starting strictly after afterIndex.',
    properties: { sessionId: string, afterIndex: number, limit: number },
    required: ['sessionId'],
    // Messages count from 0 and the page starts after `afterIndex`, so -1 means from the very
    // first one.
    call: (backend, args) =>
      backend.listSessionMessages({
        sessionId: args.text('sessionId') ?? '',
        afterIndex: args.whole('afterIndex', -1, -1),
        limit: args.whole('limit', 50, 1, 200),
      }),
  },
  {
    name: 'CancelSessions',
    description: 'Cancels in-flight turns on one or more sessions.',
    properties: { ids: strings },
    required: ['ids'],
    // Ids that the backend doesn't know are missing from `cancelledIds`; they cause no error.
    call: (backend, args) => backend.cancelSessions(args.list('ids')),
  },
]
