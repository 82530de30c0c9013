/*
 * Turns agents' tool calls into calls on the host backend. An entry pairs the name and argument
 * schema that clients are told with a function that reads the arguments and hands them on. One
 * list handles workspaces as such, the other their diffs and the comments on them;
 * vantrel-tools.ts joins both with further lists and finds a tool by name. Nothing is kept here
 * between calls. An error thrown in a function fails the call, and undefined becomes an answer
 * that the tool isn't configured.
 */
import { boolean, type HostTool, number, oneOf, string, strings } from './host-tool.ts'
import { harnesses } from './session-tools.ts'

/**
 * Lookup is by exact name and the first match wins, so a name may stand only once across the
 * joined lists. CreateWorkspace is also named in toolsHiddenFromChildren: rename it in both
 * places, or child agents get to see it.
 */
export const workspaceTools: readonly HostTool[] = [
  {
    name: 'ListWorkspaces',
    description: 'Lists local and worktree workspaces.',
    properties: { includeArchived: boolean },
    async call(backend, args) {
      return { workspaces: await backend.listWorkspaces({ includeArchived: args.isTrue('includeArchived') }) }
    },
  },
  {
    name: 'GetWorkspaces',
    description: 'Fetches details for one or more workspace IDs.',
    properties: { ids: strings },
    required: ['ids'],
    call: async (backend, args) => ({ workspaces: await backend.getWorkspaces(args.list('ids')) }),
  },
  {
    name: 'CreateWorkspace',
    description:
      'Provisions an isolated git worktree workspace, runs optional setup script, and optionally starts a session.',
    properties: {
      repoRoot: string,
      name: string,
      branch: string,
      setupScript: string,
      initialPrompt: string,
      harness: oneOf(harnesses),
    },
    required: ['repoRoot', 'name'],
    async call(backend, args) {
      const { repoRoot, name, ...more } = args.texts('repoRoot', 'name', 'branch', 'setupScript', 'initialPrompt')
      // Checked before the backend is asked, so a call without a root or name leaves nothing on
      // the disk.
      if (!repoRoot || !name) throw new Error('CreateWorkspace requires repoRoot and name')
      return backend.createWorkspace({ repoRoot, name, ...more, harness: args.choice('harness', harnesses) })
    },
  },
  {
    name: 'ArchiveWorkspaces',
    description: 'Archives one or more workspaces by ID.',
    properties: { ids: strings },
    required: ['ids'],
    call: (backend, args) => backend.archiveWorkspaces(args.list('ids')),
  },
]

/** What changed in a workspace, and what is said about it. */
export const changeTools: readonly HostTool[] = [
  {
    name: 'GetWorkspaceDiff',
    description: "Returns git diff stat or single-file patch against the workspace's target branch.",
    properties: { workspacePath: string, stat: boolean, file: string },
    call: (backend, args) =>
      backend.getWorkspaceDiff({
        workspacePath: args.text('workspacePath'),
        statOnly: args.isTrue('stat'),
        filePath: args.text('file'),
      }),
  },
  {
    name: 'GetDiffComments',
    description: 'Returns merged user-local, agent-local, and synced GitHub PR inline review comments.',
    properties: { repoRoot: string, workspaceId: string, includeResolved: boolean },
    call(backend, args) {
      const filter = { ...args.texts('repoRoot', 'workspaceId'), includeResolved: args.isTrue('includeResolved') }
      // A host may lack this method. The optional chain then skips `then` as well, and the caller
      // turns the undefined result into its "not configured" answer.
      return backend.getDiffComments?.(filter).then((comments) => ({ comments }))
    },
  },
  {
    name: 'DiffComment',
    description: 'Posts a file + line inline code review annotation into the Changes pane.',
    properties: {
      repoRoot: string,
      workspaceId: string,
      filePath: string,
      line: number,
      side: oneOf(['LEFT', 'RIGHT']),
      body: string,
    },
    required: ['filePath', 'line', 'body'],
    call(backend, args) {
      const { filePath, body, ...place } = args.texts('repoRoot', 'workspaceId', 'filePath', 'body')
      if (!filePath || !body) throw new Error('DiffComment requires filePath and body')
      // Anything but exactly LEFT counts as RIGHT, also a missing side.
      const side = args.value('side') === 'LEFT' ? 'LEFT' : 'RIGHT'
      return backend.addDiffComment?.({ ...place, filePath, body, side, line: args.whole('line', 1, 1) })
    },
  },
  {
    name: 'SetTargetBranch',
    description: 'Updates the base comparison target branch for workspace diffs.',
    properties: { workspacePath: string, targetBranch: string },
    required: ['targetBranch'],
    async call(backend, args) {
      const targetBranch = args.text('targetBranch')
      // Git reads a word with a leading dash as an option, so '-main' is refused here, before the
      // host stores it.
      if (!targetBranch || targetBranch.startsWith('-')) throw new Error('Invalid targetBranch')
      return backend.setTargetBranch({ workspacePath: args.text('workspacePath'), targetBranch })
    },
  },
]
