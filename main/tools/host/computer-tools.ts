/*
 * Describes tools for agents outside the program as plain data: argument schemas that clients see,
 * and a `call` that turns checked arguments into a request to the backend. No state is kept here;
 * approval and the work itself lie behind the backend. Calls that need an argument throw before
 * the backend is reached. Where the backend lacks an optional operation, `call` gives undefined,
 * which the tool contract reads as not offered on this host.
 */
import { controlPlaneStatusApp } from '../../host/schemes/control-plane-status-app.ts'
import { boolean, type HostTool, number, oneOf, string } from './host-tool.ts'
import { spillRunLocalCommandOutput } from './output-spill.ts'
import { vmmActions } from './vantrel-os.ts'

/** Who and what is here. */
export const identityTools: readonly HostTool[] = [
  {
    name: 'WhoAmI',
    resourceUri: controlPlaneStatusApp.uri,
    description: 'Returns the authenticated Vantrel user, organization, host platform, and active workspace.',
    properties: {},
    call: (backend) => backend.whoAmI(),
  },
  {
    name: 'ListRepositories',
    description: 'Lists repositories registered in Vantrel with their display names and default branches.',
    properties: {},
    // The list goes under a name, so an empty one still reads as `{ repositories: [] }`.
    call: async (backend) => ({ repositories: await backend.listRepositories() }),
  },
  {
    name: 'ListModels',
    description: 'Lists available coding models across Vantrel, Google Antigravity, Claude, and local Quorlix.',
    properties: {},
    call: async (backend) => ({ models: await backend.listModels() }),
  },
]

/**
 * The entries stand here whether or not the host has the operation behind them; that shows when
 * one is called.
 */
export const computerTools: readonly HostTool[] = [
  {
    name: 'NotifyUser',
    description: 'Sends a desktop/mobile notification to the user when a background task needs attention.',
    properties: { title: string, body: string },
    required: ['title', 'body'],
    // `??` fills in only for a missing value. A title that reaches the backend empty is replaced
    // there.
    call: (backend, args) =>
      backend.notifyUser({ title: args.text('title') ?? 'Vantrel', body: args.text('body') ?? '' }),
  },
  {
    name: 'RunLocalCommand',
    description:
      'Requests user-approved execution of a timeout-bounded command on the paired Mac (e.g. xcodebuild, Metal, simulator tests).',
    properties: { command: string, cwd: string, timeoutMs: number, reason: string },
    required: ['command'],
    async call(backend, args, workspace) {
      const command = args.text('command')
      // `required` in the schema is only what clients are told, so the check is repeated before
      // anybody is asked for approval.
      if (!command) throw new Error('RunLocalCommand requires command')
      // In milliseconds: 60,000 is one minute, and the bounds are half a second and 15 minutes.
      const timeoutMs = args.whole('timeoutMs', 60_000, 500, 900_000)
      const end = await backend.runLocalCommand({
        command,
        cwd: args.text('cwd') ?? workspace,
        timeoutMs,
        reason: args.text('reason'),
      })
      // A refusal is an ordinary answer, not an error, so the agent can read it. There is no
      // output to spill, and the null exit code tells it from a command that ran.
      if (!end.approved) {
        return { ...end, exitCode: null, timedOut: false, output: 'User declined RunLocalCommand request.' }
      }
      // Long output goes to a file under the workspace, even when the command ran in another
      // `cwd`. If that fails, the call rejects although the command has already run.
      const { text, ...spilled } = await spillRunLocalCommandOutput(workspace, end.output)
      // `output` must come last: it replaces the full text that `end` brings along with the
      // shortened one.
      return { ...end, ...spilled, output: text }
    },
  },
  {
    name: 'GetVantrelOsStatus',
    description:
      'Inspects Vantrel OS host capability grants, hardware signer status/pubkey, compositor display heads & windows, KVM microVM workroom runs, and transactional update state.',
    properties: {},
    call: (backend) => backend.getVantrelOsStatus?.(),
  },
  {
    name: 'VantrelOsVmmControl',
    description:
      'Lists, dispatches, inspects events for, or stops isolated KVM microVM workroom runs managed by vx-vmm on Vantrel OS.',
    properties: {
      action: oneOf(vmmActions),
      stateDir: string,
      runId: string,
      vmId: string,
      cid: number,
      unixSock: string,
      tool: string,
      cmd: string,
      path: string,
      content: string,
      host: string,
      port: number,
      message: string,
      idempotent: boolean,
      vmRamGb: number,
      vmCpus: number,
    },
    required: ['action'],
    // Not async, so a wrong action throws at once instead of rejecting, and a missing operation
    // gives a bare undefined rather than a promise of it.
    call(backend, args) {
      const action = args.choice('action', vmmActions)
      if (!action) throw new Error(`VantrelOsVmmControl requires action in {${vmmActions.join(', ')}}`)
      const numbers = Object.entries(args.numbers('cid', 'port', 'vmRamGb', 'vmCpus'))
      // The action is checked first, so a wrong one throws on any host. Numbers are cut toward
      // zero, 2.9 CPUs to 2, and `idempotent` is passed on only when true: false and missing look
      // the same to the backend.
      return backend.vantrelOsVmmControl?.({
        action,
        ...args.texts('stateDir', 'runId', 'vmId', 'unixSock', 'tool', 'host'),
        ...args.rawTexts('cmd', 'path', 'content', 'message'),
        ...Object.fromEntries(numbers.map(([name, value]) => [name, Math.trunc(value)])),
        ...(args.isTrue('idempotent') && { idempotent: true }),
      })
    },
  },
]
