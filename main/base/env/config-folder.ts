import { homedir } from 'node:os'
import path from 'node:path'

/** Where settings, account and log lie, on every platform. */
export function resolveConfigRoot(env: NodeJS.ProcessEnv = process.env): string {
  return path.join(env.XDG_CONFIG_HOME?.trim() || path.join(homedir(), '.config'), 'vantrel')
}
