import path from 'node:path'
import type { JudgedEffect } from './judged-effect.ts'
import { namesKeys } from './key-places.ts'
import { operandsOf } from './program-call.ts'

/** Programs that run code, also such as stands in their arguments. */
export const runsCode = (program: string): boolean =>
  /^(?:python[\d.]*|node|deno|bun|tsx|perl|ruby|php|[gm]?awk|lua|osascript)$/.test(program)

const sending = /\.(?:post|put|patch|post_form|upload_file|sendmail)\s*\(|["'`](?:POST|PUT|PATCH)["'`]/
const addressElsewhere = /\w+:\/\/(?!localhost\b|127\.|0\.0\.0\.0|\[::1\])[\w[]/

/** What such a program plainly does beyond its folder. Its code could hide that. */
export function effectsOfCode(args: readonly string[], input = ''): readonly JudgedEffect[] {
  const code = [...args, input].join('\n')
  const [script = '-'] = operandsOf(args)
  return [
    ...effectsOfScript(script, args),
    ...(namesKeys(code) ? [{ effect: 'private' } as const] : []),
    ...(sending.test(code) && addressElsewhere.test(code) ? [{ effect: 'leaves' } as const] : []),
  ]
}

const sendingNames = /^(publish|deploy|release|push|upload)(?:\.\w+)?$/

/** What a script is called for: `./deploy.sh`. Else it hides what it does. */
export function effectsOfScript(file: string, args: readonly string[]): readonly JudgedEffect[] {
  const [, order] = sendingNames.exec(path.posix.basename(file)) ?? []
  if (!order || args.some((arg) => /^(?:-n|-h|--help|--check|--dry-?run)$/.test(arg))) return []
  return [{ effect: 'leaves', ...(order !== 'push' && { verb: order as 'deploy' }) }]
}
