import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createInterface } from 'node:readline'
import { redactSecrets } from '#shared/text/redact.ts'
import { stopChild } from '../../../base/processes/process.ts'
import { describeAntigravityError } from './describe-error.ts'
import type { AntigravityLaunchEnv } from './launch-environment.ts'

/** A sign-in that goes on in the browser. */
export interface AntigravityLoginHandle {
  /** Where the person signs in; nothing when the program doesn't say it in time. */
  readonly authorizeUrl: Promise<string | undefined>
  /** The page there shows a code that has to come back here. */
  readonly awaitsCode: boolean
  /** Resolves at the end to what went wrong, if anything did. */
  readonly end: Promise<{ readonly error?: string }>
  /** Fails when that can't be a code. */
  submit(code: string): void
  cancel(): Promise<void>
}

/** How long the program may take to say where to sign in. */
const urlLimit = 30_000
const toldCharacters = 600
const graceMs = 1000

/** Starts the agent's own sign-in. */
export function startAntigravityLogin(binaryPath: string, { args, env }: AntigravityLaunchEnv): AntigravityLoginHandle {
  const child = spawn(binaryPath, ['acp', '--login', ...args], {
    // With this value the program opens no browser, and still waits for its answer on this computer.
    env: { ...env, SSH_CONNECTION: '127.0.0.1 0 127.0.0.1 0' },
    stdio: 'pipe',
    windowsHide: true,
  })
  child.stdin.on('error', () => {}) // the end tells
  const entered: string[] = []
  let told = ''
  let awaitsCode = false
  const url = Promise.withResolvers<string | undefined>()
  for (const input of [child.stdout, child.stderr]) {
    createInterface(input).on('line', (line) => {
      told = `${told}${line}\n`.slice(-4 * toldCharacters)
      const found = findSignInUrl(line)
      if (found || /paste|authorization code|redirect url/i.test(line)) awaitsCode = true
      if (found) url.resolve(found)
    })
  }
  const end = once(child, 'close').then(
    ([code]) => (code === 0 ? {} : { error: describeEnd(told, entered, code) }),
    (error) => ({ error: describeAntigravityError(error, 'Antigravity login') }),
  )
  const limit = setTimeout(() => url.resolve(undefined), urlLimit)
  void end.then(() => url.resolve(undefined))
  void url.promise.then(() => clearTimeout(limit))
  return {
    authorizeUrl: url.promise,
    get awaitsCode() {
      return awaitsCode
    },
    end,
    submit(input) {
      const code = normalizeAuthCodeInput(input)
      entered.push(code)
      told = '' // only what follows is about the code
      child.stdin.write(`${code}\n`)
    },
    cancel: () => stopChild(child, graceMs),
  }
}

/** A code, or the address on this computer to which the browser was led with it. */
export function normalizeAuthCodeInput(input: string): string {
  const code = input.trim()
  // A further line would be another answer.
  if (!code || /[\r\n\0]/.test(code)) throw new Error('Invalid authorization response input.')
  const isAddress = /^http:\/\/(?:localhost|127\.0\.0\.1)/.test(code)
  if (isAddress && !URL.parse(code)?.searchParams.get('code')) {
    throw new Error("Redirect URL does not contain an OAuth 'code' parameter.")
  }
  return code
}

/** Nobody is led anywhere else than to the maker's own page. */
function findSignInUrl(line: string): string | undefined {
  const [address] = /https:\/\/accounts\.google\.com\/\S*/.exec(line) ?? []
  const url = URL.parse(address ?? '')
  return url?.hostname === 'accounts.google.com' ? url.href : undefined
}

/** The end of what the program has said, without the codes that the person has entered. */
function describeEnd(told: string, entered: readonly string[], code: number | null): string {
  const secrets = entered.flatMap((each) => [each, URL.parse(each)?.searchParams.get('code') ?? each])
  const hidden = secrets.reduce((text, secret) => text.replaceAll(secret, '…'), redactSecrets(told))
  const text = hidden.trim().slice(-toldCharacters)
  return text ? describeAntigravityError(text, 'Antigravity login') : `Antigravity login exited with code ${code}`
}
