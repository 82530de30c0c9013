import { appendFileSync, chmodSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { createInterface } from 'node:readline'

/**
 * Antigravity's program, with the protocol's own library inside. What the agent does stands in its prompt, a step a line:
 *
 *     think Which file?
 *     run make clean      asks for permission first
 *     watch make dev      the same for a command that runs until another message comes
 *     later make clean    the same when it has come to rest; stands last
 *     edit notes.txt      appends a line to a file
 *     ask                 the person's favourite colour, and says what they have answered
 *     wait                until another message comes, or the end
 *     lose                forgets the session
 *     die                 with a last word
 *
 * Every other line is said.
 */
export interface AcpPeerOptions {
  readonly version?: string
  /** Of the protocol. */
  readonly generation?: 1 | 2
  /** What `usage` reports. */
  readonly usage?: object
  /** Sessions open only after this way to sign in. */
  readonly signIn?: string
  /** All that it ever does, in place of what stands in its prompts. */
  readonly script?: string
  /** Earlier sessions can't be opened again. */
  readonly forgetful?: boolean
}

/** Makes the program in a folder. `received` gives what it was asked by a method or command, or told as `answer`. */
export function makeAcpPeer(folder: string, options: AcpPeerOptions = {}) {
  const [program, log] = [path.join(folder, 'agy'), path.join(folder, 'agy.log')]
  const words = [process.execPath, import.meta.filename, log, JSON.stringify(options)]
  writeFileSync(log, '')
  const cache = `NODE_COMPILE_CACHE='${process.env.NODE_COMPILE_CACHE ?? ''}'`
  writeFileSync(program, `#!/bin/sh\n${cache} exec ${words.map((word) => `'${word}'`).join(' ')} "$@"\n`)
  chmodSync(program, 0o755)
  return {
    program,
    // biome-ignore lint/suspicious/noExplicitAny: a test looks at whatever was sent
    received(method: string): any[] {
      const lines = readFileSync(log, 'utf8').split('\n').filter(Boolean)
      return lines.map((line) => JSON.parse(line)).flatMap((each) => (each.method === method ? [each.params] : []))
    },
  }
}

async function logIn() {
  console.log('Open https://accounts.google.com/o/oauth2/auth?client_id=peer in your browser.')
  console.log('Then paste the authorization code:')
  for await (const code of createInterface(process.stdin)) {
    if (code === '4/right') process.exit(0)
    console.error(`Wrong code: ${code}`)
    process.exit(1)
  }
}

if (process.argv[1] === import.meta.filename) {
  const [log = '', json = '{}', command = '', flag] = process.argv.slice(2)
  const options: AcpPeerOptions = JSON.parse(json)
  const note = (method: string, params: unknown) => appendFileSync(log, `${JSON.stringify({ method, params })}\n`)
  note(command, { args: process.argv.slice(4), env: process.env })
  if (command === '--version') console.log(options.version ?? '1.5.30')
  else if (command === 'usage') console.log(JSON.stringify(options.usage ?? { status: 'SUCCESS', groups: [] }))
  else if (flag === '--login') await logIn()
  else {
    console.log('Antigravity, at your service.')
    const { speakAcp } = await import('./acp-agent-session.ts')
    speakAcp(options, note)
  }
}
