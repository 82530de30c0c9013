import { globSync } from 'node:fs'
import path from 'node:path'
import { findBrokenRules } from './layers.ts'
import { root } from './project.ts'
import { run } from './run.ts'
import { findUnreached } from './unreached.ts'

/** What types, lint, format, layers and the search for unused files find, all checked side by side; "" when nothing is wrong. */
export async function findProblems(): Promise<string> {
  const isForeign = (name: string) => ['node_modules', 'dist'].includes(path.basename(name))
  const projects = globSync('**/tsconfig.json', { cwd: root, exclude: isForeign })
  const tools = [
    ...projects.map((project) => run('node_modules/typescript/bin/tsc', ['-p', project], 'keep')),
    run('node_modules/@biomejs/biome/bin/biome', ['check', '--reporter=concise', '--error-on-warnings'], 'keep'),
  ]
  const rules = [...findBrokenRules(root), ...findUnreached(root)]
  const failed = (await Promise.all(tools)).filter(({ code }) => code !== 0)
  // Projects have files in common, and each tells what is wrong with them.
  const messages = failed.flatMap(({ output }) => output.trimEnd().split(/\n(?=\S)/))
  return [...new Set(messages), ...rules].join('\n')
}
