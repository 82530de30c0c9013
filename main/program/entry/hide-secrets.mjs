// Linux shows every program of a person with which environment a process was started, whatever has left it since: any
// command of an agent could read the keys there. So this process begins once more without them, and gets them from a file
// that nobody else may read. Plain JavaScript, because `scripts/set-up.mjs` runs on an older Node, too.
import { randomUUID } from 'node:crypto'
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'

// A question to a silent network drive holds one of the threads for files and server names. Node has four.
process.env.UV_THREADPOOL_SIZE ??= '16'

const secrets = [
  ...['VX_SPARK_MNEMONIC', 'VX_QUORLIX_ERGO_API_KEY', 'SUBQ_API_KEY', 'FIREWORKS_API_KEY', 'BREEZ_API_KEY'],
  ...['SPARK_API_KEY', 'EXA_API_KEY', 'PARALLEL_API_KEY', 'TAVILY_API_KEY', 'TINYFISH_API_KEY', 'FIRECRAWL_API_KEY'],
]
/** Names the file. Whoever starts the program can write it, too. */
const fileVariable = 'VX_SECRETS_FILE'
/** `npm start` runs the program in its own process, which has begun anew already. */
const isHidden = Symbol.for('vantrel.secrets-hidden')

// Without these the system's own folder is taken. Some people's have gone by the time the program starts.
for (const name of ['TMPDIR', 'TMP', 'TEMP']) if (!existsSync(process.env[name] ?? '')) delete process.env[name]

const { [fileVariable]: file, ...env } = process.env
if (file) {
  delete process.env[fileVariable]
  Object.assign(process.env, JSON.parse(readFileSync(file, 'utf8')))
  rmSync(file)
  globalThis[isHidden] = true
} else if (process.execve && !process.connected && !globalThis[isHidden] && secrets.some((name) => env[name])) {
  // Windows has no `execve`, and a parent that talks with this process would lose it.
  const handedOver = path.join(tmpdir(), `vantrel-${randomUUID()}.json`)
  const taken = Object.fromEntries(secrets.flatMap((name) => (env[name] ? [[name, env[name]]] : [])))
  writeFileSync(handedOver, JSON.stringify(taken), { flag: 'wx', mode: 0o600 })
  for (const name of secrets) delete env[name]
  const { argv, execArgv, execPath } = process
  process.execve(execPath, [execPath, ...execArgv, ...argv.slice(1)], { ...env, [fileVariable]: handedOver })
}
