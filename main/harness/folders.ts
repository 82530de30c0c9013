import { homedir } from 'node:os'
import path from 'node:path'
import { engineDataFolder } from '#platform/engine/index.ts'
import { safePathSegment } from '../base/files/path-segment.ts'
import { resolveSessionsRoot } from '../memory/terminal-mirrors.ts'
import { resolveSearchDbPath } from '../memory/transcripts/conversation-search-index.ts'
import { resolveProjectsRoot } from '../memory/transcripts/project-folder.ts'

/** Where files of sessions lie. Nothing is made by asking. */
export interface HarnessFolders {
  readonly sessionsRoot: string
  /** Transcripts of conversations. */
  readonly projectsRoot: string
  readonly storesRoot: string
  readonly searchDb: string
  /** The engine's own files of long results. */
  readonly engineOutput: string
  readonly ofSession: (sessionId: string) => SessionFolders
  /** Working folders for subagents that write side by side, in a folder for each session. */
  readonly worktreesRoot: string
  readonly worktreesOf: (sessionId: string) => string
}

export interface SessionFolders {
  readonly root: string
  /** Long results that were cut for the model. */
  readonly toolOutputs: string
  /** What background shells print. */
  readonly terminals: string
  /** All folders with what its commands and tools have said, also the engine's own. */
  readonly printed: readonly string[]
  /** What connected MCP servers offer. */
  readonly mcps: string
  readonly store: StoreFolders
  /** Shared by all conversations of whoever is at the computer. */
  readonly personalStore: StoreFolders
}

export interface StoreFolders {
  readonly root: string
  readonly files: string
  /** The store's own notes; not for agents. */
  readonly sync: string
  /** The store whose files it has at first. */
  readonly beginsAs?: string
}

export interface FolderChoices {
  readonly sessions?: string
  readonly projects?: string
  readonly stores?: string
  readonly searchDb?: string
  /** The account of the person at the computer, asked at every use; undefined without one. */
  readonly whoIsHere?: () => string | undefined
}

export function harnessFolders(given: FolderChoices = {}, env: NodeJS.ProcessEnv = process.env): HarnessFolders {
  const sessionsRoot = resolveSessionsRoot(given.sessions, env)
  const chosenStores = given.stores?.trim() || env.VX_STORES_DIR?.trim()
  const storesRoot = chosenStores ? path.resolve(chosenStores) : path.join(homedir(), '.vantrel', 'stores')
  const commonStore = path.join(storesRoot, 'personal', 'default')
  const personalStore = (): StoreFolders => {
    const own = path.join(storesRoot, 'personal', safePathSegment(given.whoIsHere?.() ?? '', 'default'))
    return { ...storeFolders(own), ...(own !== commonStore && { beginsAs: commonStore }) }
  }
  const engineOutput = path.join(engineDataFolder(env), 'tool-output')
  const worktreesRoot = path.join(path.dirname(sessionsRoot), 'worktrees')
  return {
    sessionsRoot,
    projectsRoot: resolveProjectsRoot(given.projects, env),
    storesRoot,
    searchDb: resolveSearchDbPath(given.searchDb, env),
    engineOutput,
    worktreesRoot,
    ofSession(sessionId) {
      const name = safePathSegment(sessionId, 'session')
      const root = path.join(sessionsRoot, name)
      const [toolOutputs, terminals] = [path.join(root, 'tool-outputs'), path.join(root, 'terminals')]
      const engineShells = path.join(engineDataFolder(env), 'shell')
      return {
        root,
        toolOutputs,
        terminals,
        printed: [toolOutputs, terminals, path.join(engineOutput, sessionId), path.join(engineShells, sessionId)],
        mcps: path.join(root, 'mcps'),
        store: storeFolders(path.join(storesRoot, 'sessions', name)),
        personalStore: personalStore(),
      }
    },
    worktreesOf: (sessionId) => path.join(worktreesRoot, safePathSegment(sessionId, 'default')),
  }
}

const storeFolders = (root: string): StoreFolders => ({
  root,
  files: path.join(root, 'files'),
  sync: path.join(root, '.sync'),
})
