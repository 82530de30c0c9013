/*
 * Checks that hasty input does no harm: early presses, double clicks and keys struck twice.
 * `atWork` opens the chat with its own answers to some messages. These change the model as far as
 * the view needs it, and most of them note in `heard` what arrived, so a test compares that list
 * with what a person meant. Some presses are dispatched straight at an element and others go
 * through `userEvent`; the difference matters, since the former leave no time between two presses.
 */
import { beforeEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { set } from '#platform/page/index.ts'
import { drawn } from '#platform/page/stage.fixture.tsx'
import type { PendingPermission } from '#shared/contracts/questions.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { message } from '../../app/update/tell.fixture.ts'
import { find, hasFocus, open } from './app-view.fixture.tsx'

// A fixed size keeps the layout, and so what lies under the pointer, the same for all tests.
beforeEach(() => page.viewport(1152, 800))

/**
 * The command doubles as the id, and the card's test id ends in it. This is how `answerTo('rm a')`
 * finds its card; two equal commands would clash.
 */
const asks = (...commands: string[]): PendingPermission[] =>
  commands.map((command) => ({ id: command, sessionId: 's', action: 'shell', resources: [command], message: '' }))

/** The chat while an agent works. Says what the host has heard. */
function atWork(model: Partial<AppModel>) {
  // Filled in order of arrival and returned as the same array, so a test may read it again later.
  const heard: string[] = []
  const { send } = open(
    { streaming: true, ...model },
    {
      answers: {
        // Taking the answered request out of the model removes its card, and the next one moves up
        // to where the pointer still is.
        PermissionAnswered: (model, { id, decision }) => {
          heard.push(`${decision}: ${id}`)
          return set(model, { pendingPermissions: model.pendingPermissions.filter((asked) => asked.id !== id) })
        },
        // Setting `streaming` brings up the stop button, which the second half of a double click
        // could hit.
        SubmittedRichComposer: (model, { prompt }) => {
          heard.push(`prompt: ${prompt}`)
          return set(model, { streaming: true })
        },
        // Leaves the model alone; the note alone is enough to reveal a stop that nobody wanted.
        Interrupt: (model) => {
          heard.push('stop')
          return model
        },
        // Not noted in `heard`: the test counts the rows that are left.
        RequestedRemoveQueued: (model, { id }) =>
          set(model, { queuedFollowUps: model.queuedFollowUps.filter((queued) => queued.id !== id) }),
      },
    },
  )
  return { heard, send }
}

const answerTo = (command: string, answer = 'once') =>
  find(`app-permission-card-${command}`)!.querySelector<HTMLElement>(`[data-testid="permission-${answer}"]`)!
/**
 * `closest` starts at the button itself, so this waits until neither it nor an element around it
 * is marked as disabled. The result must be awaited.
 */
const isSteady = (button: HTMLElement) => expect.poll(() => button.closest('[aria-disabled]')).toBeNull()

test('what allows something takes no press before one could read it', async () => {
  const { heard, send } = atWork({ pendingPermissions: asks('ls') })
  // A bare `click()` does not wait for the button to be ready, which makes it the press that comes
  // too early.
  answerTo('ls').click()
  await isSteady(answerTo('ls'))
  // Another card pushes the first one up.
  send(AppMsg.PermissionAskedReceived({ permission: asks('rm a')[0]! }))
  await drawn()
  // The button had become steady, but its card has just moved, so this press must not count
  // either.
  answerTo('ls').click()
  expect(heard).toEqual([])
  await userEvent.click(answerTo('ls'))
  await drawn()
  // This card has only now become the first, so allowing is ignored. Denying in the same moment
  // does count, and is heard as `reject`.
  answerTo('rm a').click()
  answerTo('rm a', 'deny').click()
  expect(heard).toEqual(['once: ls', 'reject: rm a'])
})

test('of several cards only the first is open, and a double click answers one', async () => {
  const { heard } = atWork({ pendingPermissions: asks('ls', 'rm a', 'rm b') })
  // Hides the imported `open` within this test. It gives one boolean per card, in page order.
  const open = () => [...document.querySelectorAll('.vx-request details')].map((card) => card.hasAttribute('open'))
  expect(open()).toEqual([true, false, false])
  // The second click may land on the card that moves up. Had it counted, `heard` would hold two
  // answers.
  await userEvent.dblClick(answerTo('ls'))
  await expect.poll(open).toEqual([true, false])
  // Two plain toggles would cancel out. Here the open card stays open and the closed one ends up
  // open.
  await userEvent.dblClick(find('app-permission-card-rm a')!.querySelector('summary')!)
  await userEvent.dblClick(find('app-permission-card-rm b')!.querySelector('summary')!)
  expect([open(), heard]).toEqual([[true, true], ['once: ls']])
})

test('a double click sends a prompt and stops nobody, and removes one queued prompt', async () => {
  const queuedFollowUps = ['a', 'b', 'c'].map((id) => ({ id, conversationId: '', text: id, createdAtMs: 0 }))
  const { heard } = atWork({ streaming: false, queuedFollowUps })
  await hasFocus('app-input')
  await userEvent.keyboard('Go')
  // The first click sends and the second must not reach the stop button, or `heard` would end in
  // `stop`.
  await userEvent.dblClick(find('app-submit')!)
  await expect.poll(() => find('app-stop')).not.toBeNull()
  await userEvent.dblClick(find('queued-remove-btn')!)
  await expect.poll(() => document.querySelectorAll('[data-testid=queued-run-item]').length).toBe(2)
  expect(heard).toEqual(['prompt: Go'])
})

test('Escape and Enter that are pressed twice mean nothing to the message field', async () => {
  const { heard } = atWork({ pendingPermissions: asks('ls', 'rm a') })
  /** So quickly, even on a busy machine. */
  const strike = (key: string, ...fields: (Element | null)[]) => {
    for (const field of fields) press(key, field)
  }
  const press = (key: string, field: Element | null, repeat = false) =>
    field!.dispatchEvent(new KeyboardEvent('keydown', { key, repeat, bubbles: true, cancelable: true }))
  await hasFocus('app-input')
  await userEvent.keyboard('/')
  await expect.poll(() => document.querySelector('[role=listbox]')).not.toBeNull()
  // The first Escape closes the list of commands. The second finds nothing to close and must not
  // be taken as a wish to stop the agent.
  strike('Escape', find('app-input'), find('app-input'))
  await expect.poll(() => document.querySelector('[role=listbox]')).toBeNull()
  await userEvent.keyboard('{Control>}k{/Control}')
  await hasFocus('app-sidebar-search')
  // The same slip across two fields: the first Escape is meant for the search, the second reaches
  // the message field.
  strike('Escape', find('app-sidebar-search'), find('app-input'))
  expect(heard).toEqual([])

  // The `/` typed earlier is still in the field, hence `/half a message` at the end.
  await userEvent.keyboard('half a message')
  strike('Enter', answerTo('ls'), find('app-input'))
  const aMoment = () => new Promise((resolve) => setTimeout(resolve, 450))
  await aMoment()
  // `repeat` is true, so even after the pause this does not send. Another pause follows before the
  // fresh press that does.
  press('Enter', find('app-input'), true) // the key is still held
  expect(heard).toEqual([])
  await aMoment()
  strike('Enter', find('app-input'))
  expect(heard).toEqual(['prompt: /half a message'])
})

test('what stands behind "/clear" is not lost: the new chat has it in its field', async () => {
  const messages = [message('a', 'user', 'Fix the header'), message('b', 'assistant', 'Done')]
  open({ conversationId: 'c', messages })
  await hasFocus('app-input')
  await userEvent.keyboard('/clear Now fix the footer{Enter}')
  // No thread is left, and only the text behind the command stands in the field.
  await expect.poll(() => [find('app-thread'), find('app-input')!.textContent]).toEqual([null, 'Now fix the footer'])
  await hasFocus('app-input')
})
