/*
 * Builds one flat picture of the desktop from three sources: the workspace's answer, the start
 * data and the capabilities on the desktop's global. The answer comes first for the folder, the
 * git state and the models. Where it has nothing, the start folder or a fixed default fills in, so
 * an empty record still gives a complete state.
 */
import type { DesktopOs } from '#shared/ipc/initial-state.ts'
import { type JsonRecord, listOf, recordOf, textOf } from '#shared/json/fields.ts'
import { defaultCloudModelId } from '#shared/models/cloud-models.ts'
import { getDesktopInitMeta } from './desktop-init-meta.ts'
import { hostGlobals } from './host-globals.ts'

/** The desktop program around a page, in words that other hosts have too. */
export interface DesktopHostState {
  os: DesktopOs
  appVersion: string
  fullscreen: boolean
  folder: string
  /**
   * The last non-empty part of `folder`, split at either slash, or `workspace` when there is none.
   */
  folderLabel: string
  /** Empty outside a git repository. */
  gitBranch: string
  gitDirty: boolean
  worktreeEnabled: boolean
  /**
   * Read from `prefs` if that is a record, otherwise from the answer itself; a `prefs` without a
   * selection goes straight to the cloud default.
   */
  defaultModel: string
  runningCount: number
  models: readonly { id: string; label: string; provider: string }[]
  /**
   * Without the desktop's global, the flags that come from it count as true.
   */
  capabilities: Readonly<Record<string, boolean>>
}

/** `told` is how the workspace stands. What it lacks is known since the start, or usual. */
export function desktopHostState(told: JsonRecord): DesktopHostState {
  const { initialState, capabilities } = hostGlobals.VantrelDesktop ?? {}
  const { appVersion = '', fullscreen = false, os = 'macos' } = getDesktopInitMeta() ?? {}
  const git = recordOf(told.git)
  // `||` lets an empty `cwd` fall back to the start folder too.
  const folder = textOf(told.cwd) || (initialState?.cwd ?? '')
  return {
    os,
    appVersion: appVersion || '1.0.0',
    fullscreen,
    folder,
    folderLabel: folder.split(/[/\\]/).findLast(Boolean) ?? 'workspace',
    gitBranch: textOf(git?.branch) ?? '',
    gitDirty: Array.isArray(git?.files) && git.files.length > 0,
    worktreeEnabled: true,
    defaultModel: textOf((recordOf(told.prefs) ?? told).selectedModel) || defaultCloudModelId,
    runningCount: 0,
    models: listOf(told.models, readModel),
    capabilities: {
      quorlixLocalModels: capabilities?.localQuorlix ?? true,
      localCodingAgents: capabilities?.localAgent ?? true,
      localFilesystem: capabilities?.localIde ?? true,
      gitWorktreesAndDiff: capabilities?.localIde ?? true,
      nativeUpdater: capabilities?.autoUpdater ?? true,
      nativeWindowChrome: true,
      cloudSync: true,
    },
  }
}

/**
 * Null makes the list leave the entry out.
 */
function readModel(value: unknown) {
  const model = recordOf(value)
  const id = textOf(model?.id)
  if (!id) return null
  return { id, label: textOf(model?.name) || id, provider: model?.local === true ? 'Quorlix' : 'Vantrel' }
}
