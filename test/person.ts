import { expect } from 'vitest'
import { startProgram } from './program.ts'

const barredGroup = '[role="group"][aria-disabled="true"]'
const byId = (testId: string) => `[data-testid="${testId}"]`

/** Asks the agent side of the host, as the page does. */
export const callOf = (method: string, params: object) => `new Promise((resolve) => {
  VantrelDesktop.agent.onRpc(({ id, result }) => id === 'test-${method}' && resolve(result))
  VantrelDesktop.agent.postMessage({ method: '${method}', id: 'test-${method}', ...${JSON.stringify(params)} })
})`

export type OpenProgram = Awaited<ReturnType<typeof openProgram>>

/** The program in a process of its own, and what a person does in its first window. */
export async function openProgram(home: string, env: NodeJS.ProcessEnv) {
  const program = await startProgram(home, env)
  const { kill, pid, quit, run } = program
  const has = (testId: string) => run<boolean>(`Boolean(document.querySelector('${byId(testId)}'))`)
  const text = (testId: string) => run<string>(`document.querySelector('${byId(testId)}')?.innerText ?? ''`)
  const ask = (method: string, params = {}) => run(callOf(method, params))
  const element = async (testId: string, act: string) => {
    await expect.poll(() => has(testId)).toBe(true)
    await run(`{ const element = document.querySelector('${byId(testId)}'); ${act} }`)
  }
  const type = (words: string) =>
    element('app-input', `element.focus(); document.execCommand('insertText', false, '${words}')`)
  return {
    kill,
    pid,
    quit,
    run,
    text,
    call: ask,
    async signIn(email: string) {
      await ask('authMagicStart', { email })
      await ask('authMagicVerify', { code: '123456' })
    },
    async click(testId: string) {
      // What allows something takes no press before it has stood still for a moment.
      await expect.poll(() => run(`document.querySelector('${byId(testId)}')?.closest('${barredGroup}')`)).toBeNull()
      await element(testId, 'element.click()')
    },
    fill: (testId: string, value: string) =>
      element(testId, `element.focus(); element.select(); document.execCommand('insertText', false, '${value}')`),
    type,
    async say(words: string) {
      await type(words)
      await expect.poll(() => run(`document.querySelector('${byId('app-submit')}')?.disabled`)).toBe(false)
      await element('app-submit', 'element.click()')
    },
    async openChat(title: string) {
      await expect.poll(() => text('app-sidebar')).toContain(title)
      const rows = `[...document.querySelectorAll('${byId('app-sidebar')} [data-testid$="-hit"]')]`
      await run(`${rows}.find((row) => row.innerText === '${title}').click()`)
    },
    /** The newest one opens by itself, and takes the place of a new one and the focus of a menu. */
    waitForChat: () => expect.poll(() => text('app-thread')).not.toBe(''),
    waitFor: (testId: string, words: string) => expect.poll(() => text(testId)).toContain(words),
  }
}
