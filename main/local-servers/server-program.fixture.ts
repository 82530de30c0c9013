import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'

/**
 * Writes a program that stands in for a model server that can't be had here. It answers `/health` with what `health`
 * makes of its flags and of its environment; what `health` throws ends it.
 */
export function writeServerProgram(
  file: string,
  health: (flags: Record<string, string>, env: NodeJS.ProcessEnv) => unknown,
): string {
  const script = `#!${process.execPath}
    process.on('uncaughtException', ({ message }) => process.exit(console.error(message) ?? 1))
    const flags = Object.fromEntries(process.argv.slice(2).map((flag, index, all) => [flag, all[index + 1]]))
    if (!flags['--port']) throw new Error('missing --port')
    const answer = JSON.stringify((${health})(flags, process.env))
    const server = require('node:http').createServer((request, response) => response.end(answer))
    server.listen(flags['--port'], flags['--host'])`
  mkdirSync(path.dirname(file), { recursive: true })
  writeFileSync(file, script, { mode: 0o755 })
  return file
}
