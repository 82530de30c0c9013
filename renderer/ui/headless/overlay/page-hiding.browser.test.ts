/*
 * Checks which elements are marked while layers are open, and when the page scrolls again. Layers
 * and locks live in module-wide state, so each test releases what it took, or the next would
 * inherit it. Expected marks follow document order.
 */
import { afterEach, expect, onTestFinished, test } from 'vitest'
import { isModalOpen } from '#platform/page/index.ts'
import { addPageHidingLayer, isBlocked } from './page-hiding.ts'
import { lockScrollFor } from './scroll-lock.ts'

afterEach(() => document.body.replaceChildren())

const find = (id: string) => document.getElementById(id)!
const draw = () => {
  document.body.innerHTML = `
    <main id="main">
      <p id="text"></p> <p id="hidden" aria-hidden="true"></p> <p id="status" role="status"></p>
      <div id="dialog"><b id="label"></b> <b id="trigger"></b> <b id="menu"></b></div>
    </main>
    <aside id="aside"></aside>`
}
/** The marked elements, each with what it is marked as. */
const marks = () =>
  [...document.querySelectorAll('[inert], [aria-hidden="true"]')].map(
    ({ id }) => `${id} ${find(id).inert ? 'inert' : 'hidden'}`,
  )

test('all but what is open is out of reach, and what speaks up by itself', () => {
  draw()
  const closeDialog = addPageHidingLayer({ node: find('dialog'), inert: true })
  const aroundDialog = ['text inert', 'hidden inert', 'aside inert']
  expect([marks(), isModalOpen()]).toEqual([aroundDialog, true])
  const closeMenu = addPageHidingLayer({ node: find('menu'), also: [find('trigger')] })
  // The dialog is still the only inert layer, so `text` outside it stays inert while `label`
  // inside it is merely hidden; `trigger` is spared through `also`.
  expect(marks()).toEqual(['text inert', 'hidden inert', 'label hidden', 'aside inert'])
  closeMenu()
  expect(marks()).toEqual(aroundDialog)
  closeDialog()
  // Only the `aria-hidden` that `hidden` came with is left.
  expect([marks(), isModalOpen()]).toEqual([['hidden hidden'], false])
})

test('what comes into the page later is out of reach too', async () => {
  draw()
  onTestFinished(addPageHidingLayer({ node: find('dialog'), inert: true }))
  const add = (parent: string, html: string) => find(parent).insertAdjacentHTML('beforeend', html)
  add('main', '<button id="late">x</button>')
  // Nothing is awaited first: `isBlocked` takes in the pending mutation records itself, so `late`
  // is already inert.
  expect([isBlocked(find('late')), isBlocked(find('label'))]).toEqual([true, false])

  add('aside', '<p id="news"><output id="toast"></output></p> <p id="old"></p>')
  await Promise.resolve() // observers are told at the end of the task
  // The live `toast` makes `aside` hold something available, so the mark moves from `aside` down
  // to `old`.
  expect(marks()).toEqual(['text inert', 'hidden inert', 'late inert', 'old inert'])
  find('toast').remove()
  await Promise.resolve()
  expect(marks()).toEqual(['text inert', 'hidden inert', 'late inert', 'aside inert'])
})

test('the page scrolls again when all have let go of it', () => {
  document.body.innerHTML = '<div style="height:3000px"></div> <div id="narrow" style="width:80%"></div>'
  const overflow = () => getComputedStyle(document.body).overflowY
  const first = lockScrollFor(document.body, true)
  const second = lockScrollFor(find('narrow'), false)
  expect(overflow()).toBe('hidden')
  first()
  expect(overflow()).toBe('hidden')
  second()
  expect(overflow()).toBe('visible')
  // Opened with a finger, a popup of 80 % width leaves more than 20 px free, so no lock is taken
  // and the returned function does nothing.
  lockScrollFor(find('narrow'), true)()
  expect(overflow()).toBe('visible')
})
