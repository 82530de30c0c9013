/*
 * Turns the found files and the chosen way of serving into the command, arguments and environment
 * that start the server, and deletes the conversations that it has cached. `qwen4Launch` and
 * `forgetConversations` take the cache folder from the same function, so that both mean the same
 * place as long as they get the same environment and home folder.
 */
import { mkdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { readQwen4EnvConfig } from '../../base/env/env.ts'
import type { SearchPlaces } from '../../models/search-places.ts'
import type { InstalledQwen4 } from './paths.ts'
import type { Qwen4Serving } from './serving.ts'

/** The command line and environment of one start. */
export async function qwen4Launch(
  { binaryPath, kernelsPath }: InstalledQwen4,
  serving: Qwen4Serving,
  port: number,
  { env, homeDir }: Pick<SearchPlaces, 'env' | 'homeDir'>,
) {
  const { args, maxSlots } = buildQwen4ServeArgs({ ...serving, kernelsPath, port }, env)
  const settings = readQwen4EnvConfig(env)
  const cache = cacheFolder({ env, homeDir })
  // A folder that can't be made is only logged; the launch is still described.
  await mkdir(cache, { recursive: true }).catch((error) => logNonFatalError('qwen4-local', error, cache))
  // The person's environment goes first, so that the entries after it win. Each falls back to the
  // shared cache folder, or to the slots that the arguments name.
  return {
    command: binaryPath,
    args,
    port,
    env: {
      ...env,
      QWEN4_PREFIX_CACHE_DIR: cache,
      QWEN4_CACHE_DIR: settings.cacheDir ?? cache,
      QWEN4_REPACK_CACHE_DIR: settings.repackCacheDir ?? cache,
      QUORLIX_MAX_SLOTS: settings.quorlixMaxSlots ?? `${maxSlots}`,
    },
  }
}

/** Where the server keeps what it has read and repacked. */
const cacheFolder = ({ env, homeDir }: Pick<SearchPlaces, 'env' | 'homeDir'>) =>
  readQwen4EnvConfig(env).prefixCacheDir ?? path.join(homeDir, '.vantrel', 'cache', 'quorlix')

/** What the server has read of chats lies there in the clear. One that runs may just be writing. */
export async function forgetConversations(places: Pick<SearchPlaces, 'env' | 'homeDir'>): Promise<void> {
  const folder = path.join(cacheFolder(places), 'conversations')
  // With `force`, a folder that isn't there counts as deleted. Other failures are logged and don't
  // reach the caller.
  await rm(folder, { recursive: true, force: true, maxRetries: 5 }).catch((error) =>
    logNonFatalError('qwen4-local', error, folder),
  )
}

export function buildQwen4ServeArgs(
  serving: Qwen4Serving & { readonly kernelsPath: string; readonly port: number },
  env: NodeJS.ProcessEnv,
) {
  const { mtpEnabled } = serving
  // The first setting that holds a number wins, even when it must be clamped: '20' gives 8 and '0'
  // gives 1, while 'abc' passes the choice on to the next.
  const maxSlots =
    clampIntSetting(env.VX_QUORLIX_QWEN4_MAX_SLOTS, 1, 8) ?? clampIntSetting(env.QUORLIX_MAX_SLOTS, 1, 8) ?? 1
  // On unless switched off: an unset variable becomes '', which isn't in the list.
  const keepsPrefixes = !['0', 'false'].includes(env.VX_QUORLIX_QWEN4_AUTO_PREFIX_CACHE?.trim().toLowerCase() ?? '')
  // An absent value drops the flag's name too. Zero stays, so a draft setting of '0' still gives
  // `--draft-k 0`.
  const flag = (name: string, value: string | number | null | undefined) => (value == null ? [] : [name, `${value}`])
  const args = [
    ...flag('--model', serving.modelPath),
    ...flag('--kernels', serving.kernelsPath),
    ...flag('--host', '127.0.0.1'),
    ...flag('--port', serving.port),
    ...flag('--ctx-size', serving.contextTokens),
    ...flag('--max-slots', maxSlots),
    ...flag('--prefix-slots', clampIntSetting(env.VX_QUORLIX_QWEN4_PREFIX_SLOTS, 1, 16) ?? 4),
    ...(keepsPrefixes ? ['--auto-prefix-cache'] : []),
    ...(mtpEnabled ? flag('--mtp', serving.mtpPath) : ['--no-mtp']),
    ...(mtpEnabled ? flag('--draft-k', clampIntSetting(env.VX_QUORLIX_QWEN4_DRAFT_K, 0, 4)) : []),
    ...flag('--mmproj', serving.mmprojPath),
    ...flag('--chat-template-file', serving.chatTemplateFile),
    ...flag('--lora', serving.adapter?.path),
  ]
  return { args, maxSlots }
}

/** Undefined when the setting holds no number. */
function clampIntSetting(text: string | undefined, lowest: number, highest: number): number | undefined {
  // `parseInt` stops at the first character that is no digit, so '4x' counts as 4.
  const value = Number.parseInt(text ?? '', 10)
  return Number.isNaN(value) ? undefined : Math.min(Math.max(value, lowest), highest)
}
