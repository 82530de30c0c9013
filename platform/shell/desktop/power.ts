/*
 * Keeps the system awake through helper processes and reports when it goes to sleep or has slept.
 * Each block is one child process, found by its id and ended by closing its input. Resume is
 * inferred from a gap in the clock on every platform, while suspend comes from a D-Bus monitor on
 * Linux, started for the first listener.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { Events } from '../emitter.ts'
import type { ShellPower } from '../types.ts'
import { hasTool } from './tool.ts'

// Each of these runs for as long as its standard input is open, and so never longer than we live.
const linuxBlock = ['systemd-inhibit', '--what=idle:sleep', '--who=Vantrel', '--why=An agent is working', 'cat']
const macBlock = ['caffeinate', '-i', 'cat']
const windowsBlock = [
  'powershell',
  '-NoProfile',
  '-Command',
  `$kernel = Add-Type -PassThru -Name Power -Namespace Vantrel -MemberDefinition '
     [DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint flags);'
   [void]$kernel::SetThreadExecutionState(2147483649)
   [void][Console]::In.ReadToEnd()`,
]
/**
 * The monitor runs in the background while cat holds the shell. When the input closes, cat ends
 * and the shell kills the monitor.
 */
const sleepMonitor =
  'gdbus monitor --system --dest org.freedesktop.login1 --object-path /org/freedesktop/login1 & cat; kill $!'

const clockInterval = 5000
/**
 * Tolerance for late timers: a gap must exceed 5000 + 15,000 ms to count as sleep.
 */
const clockJump = 15_000

export function createPower(env: NodeJS.ProcessEnv): ShellPower & { readonly suspendEvent: boolean } {
  const events = new Events<{ suspend: []; resume: [] }>()
  const [program = '', ...args] = { darwin: macBlock, win32: windowsBlock }[process.platform as string] ?? linuxBlock
  const suspendEvent = process.platform === 'linux' && hasTool('gdbus', env)
  const blocks = new Map<number, ChildProcess>()
  let lastBlock = 0
  let watchesSleep = false

  // While the system sleeps no timer runs, but the clock does.
  let lastTick = Date.now()
  setInterval(() => {
    const now = Date.now()
    if (now - lastTick > clockInterval + clockJump) events.emit('resume')
    lastTick = now
  }, clockInterval).unref()

  function watchSleep(): void {
    watchesSleep = true
    const child = spawn('sh', ['-c', sleepMonitor], { env, stdio: ['pipe', 'pipe', 'ignore'] })
    child.on('error', () => {})
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      // The same signal comes with false after waking, so the argument has to be matched too.
      if (text.includes('PrepareForSleep (true')) events.emit('suspend')
    })
    child.unref()
  }

  return {
    suspendEvent,
    on(event, listener) {
      if (event === 'suspend' && suspendEvent && !watchesSleep) watchSleep()
      return events.on(event, listener)
    },
    block() {
      const id = ++lastBlock
      const child = spawn(program, args, { env, stdio: ['pipe', 'ignore', 'ignore'], windowsHide: true })
      // The input needs a listener of its own, as an unheard error event would be thrown.
      for (const source of [child, child.stdin]) source.on('error', () => blocks.delete(id))
      child.on('exit', () => blocks.delete(id))
      child.unref()
      blocks.set(id, child)
      return id
    },
    isBlocked: (id) => blocks.has(id),
    unblock(id) {
      // Closing the input ends the tool. The id is removed without waiting for that, and an
      // unknown one does nothing.
      blocks.get(id)?.stdin?.end()
      blocks.delete(id)
    },
  }
}
