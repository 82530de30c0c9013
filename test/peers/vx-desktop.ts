/*
 * Installs a one-line script that imports this module again and hands its arguments to run. From
 * there the control file gives the place to connect to, the leading words choose an entry of the
 * commands table, and the words left over become its prompt or id. Whatever the entry returns is
 * printed: a string as it is, anything else as JSON.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { parseArgs } from 'node:util'
import { AgentTavikClient } from '#main/tavik/control/client.ts'
import { type JsonRecord, listOf, recordOf, textOf } from '#shared/json/fields.ts'

/**
 * Stands in for the command-line client that drives the running program. `installVxDesktop` puts it where the program
 * looks for it, below the folder in which it was started:
 *
 *     installVxDesktop(folder)   // and start the program there, with VX_NODE_BIN = process.execPath
 */
export function installVxDesktop(folder: string): void {
  const place = path.join(folder, 'apps/web/public')
  // A .cjs file can load an ES module only in this asynchronous way. If run rejects, nothing
  // catches it, and Node ends with exit code 1.
  const run = `import(${JSON.stringify(import.meta.url)}).then((peer) => peer.run(process.argv.slice(2)))`
  mkdirSync(place, { recursive: true })
  writeFileSync(path.join(place, 'vx-desktop.cjs'), run)
}

/** What the installed client does. A failure ends it with another exit code than 0. */
export async function run(args: readonly string[]): Promise<void> {
  const { positionals, values } = parseArgs({ args: [...args], options, allowPositionals: true })
  const [program, ...words] = positionals
  if (program !== 'agent-tavik') throw new Error(`unknown program: ${program}`)
  const place = JSON.parse(readFileSync(values['control-file'] ?? '', 'utf8'))
  const client = new AgentTavikClient(place)
  // The first name that fits wins, so a longer name that begins with an existing one has to stand
  // before it.
  const name = Object.keys(commands).find((known) => words.join(' ').startsWith(known))
  const command = name === undefined ? undefined : commands[name]
  if (!command) throw new Error(`unknown command: ${words.join(' ')}`)
  // The name's own words are cut off: "fastpath test open mail" passes on "open mail".
  const answer = await command(client, words.slice(name!.split(' ').length).join(' '), values)
  if (typeof answer === 'string') console.log(answer)
  else console.log(JSON.stringify(answer, null, values.json ? 0 : 2))
}

const text = { type: 'string' } as const
const flag = { type: 'boolean' } as const
const options = {
  'control-file': text,
  file: text,
  session: text,
  timeout: text,
  'inference-host': text,
  'exec-host': text,
  json: flag,
  headless: flag,
  stream: flag,
  infer: flag,
  'sync-ui': flag,
  'expect-fallthrough': flag,
}

type Values = ReturnType<typeof parseArgs<{ options: typeof options }>>['values']
type Command = (client: AgentTavikClient, said: string, values: Values) => Promise<JsonRecord | string>

const commands: Readonly<Record<string, Command>> = {
  status: (client) => client.status(),
  run: (client, prompt, values) => (values.stream ? stream : ask)(client, prompt, values),
  'fastpath list': ({ fastPath }) => fastPath.list(),
  'fastpath verify': ({ fastPath }) => fastPath.verify(),
  'fastpath test': async ({ fastPath }, prompt, values) => {
    const answer = await fastPath.test(prompt)
    // Only the exit code tells of the unwanted match; the answer is still returned and printed.
    if (values['expect-fallthrough'] && answer.matched === true) process.exitCode = 1
    return answer
  },
  'fastpath add': ({ fastPath }, _, { file = '' }) => fastPath.register(JSON.parse(readFileSync(file, 'utf8'))),
  'fastpath stats': ({ fastPath }) => fastPath.stats(),
  'fastpath remove': ({ fastPath }, id) => fastPath.remove(id),
  hosts: async (client) => {
    const { hosts } = await client.hosts({ refresh: true })
    return listOf(hosts, recordOf)
      .map(({ baseUrl, hostLabel }) => `${hostLabel}  ${baseUrl}`)
      .join('\n')
  },
  'ui set-routing': async (client, _, values) => {
    if (values['inference-host']) await client.setInferenceTarget(values['inference-host'])
    if (values['exec-host']) await client.setExecutionTarget(values['exec-host'])
    return 'Done.'
  },
}

/**
 * Without a timeout a turn gets 60000 ms. Headless wins over sync-ui when both are given.
 */
const turnOf = (prompt: string, values: Values) => ({
  prompt,
  conversationId: values.session,
  syncUi: values['sync-ui'] === true && !values.headless,
  inferenceHost: values['inference-host'],
  executionHost: values['exec-host'],
  timeoutMs: Number(values.timeout ?? 60_000),
})

async function ask(client: AgentTavikClient, prompt: string, values: Values): Promise<string> {
  const { errorText, ok, reply } = await client.runTurn(turnOf(prompt, values))
  // A turn that failed is thrown, so that it changes the exit code instead of being printed as a
  // reply.
  if (ok !== true) throw new Error(textOf(errorText))
  return textOf(reply) ?? ''
}

/** Writes the answer as it comes. */
async function stream(client: AgentTavikClient, prompt: string, values: Values): Promise<string> {
  // The generator is stepped by hand because its return value says whether the turn went well, and
  // a for await loop would drop that value.
  const turn = client.streamTurn(turnOf(prompt, values))
  let next = await turn.next()
  for (; !next.done; next = await turn.next()) {
    const event = recordOf(next.value.event)
    if (event?.kind === 'reply') process.stdout.write(textOf(event.text) ?? '')
  }
  if (next.value?.ok !== true) throw new Error(textOf(next.value?.errorText))
  // The text is already out; run prints this empty string, which adds the closing line break.
  return ''
}
