/*
 * Shows what an agent did to files, beside the conversation: the list of changes, the preview, the
 * undo and the links in an answer. The three tests share one program whose home is a git
 * repository, and each goes on where the last one stopped. The second takes back the turn of the
 * first, and the third sends that turn's prompt again, with a word more.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Driver, driver, type LaunchedApp } from '#platform/shell/testing.ts'
import { type ChatModelPeer, startChatModelPeer } from '#test/peers/chat-model.ts'
import { launchProgram } from './program.ts'

const byId = (testId: string) => `[data-testid="${testId}"]`

let model: ChatModelPeer
let app: LaunchedApp
let page: Driver
beforeAll(async () => {
  model = await startChatModelPeer({
    answers: [
      [{ call: 'write', input: { path: 'plan.md', content: '# Roof\n\nTiles first' } }],
      ['Written.'],
      ['See [plan](notes/my plan.md:3) and [letter](letter.docx).'],
    ],
  })
  app = await launchProgram({ env: { VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, '') } })
  // The program works in its home until somebody chooses another folder.
  execFileSync('git', ['init', '--quiet', '--initial-branch=trunk', app.home])
  // Hides the program's own dot folders and the files prepared here, so that plan.md is the only
  // change git sees.
  writeFileSync(path.join(app.home, '.gitignore'), '.*\nletter.docx\nnotes\n')
  // Nine zero bytes are no readable document, so the panel can't show this file as text.
  writeFileSync(path.join(app.home, 'letter.docx'), new Uint8Array(9))
  mkdirSync(path.join(app.home, 'notes'))
  writeFileSync(path.join(app.home, 'notes/my plan.md'), '# Wall')
  const window = await app.firstWindow()
  // However long the first page takes.
  await window.page.run('document.title')
  page = driver(window.page)
})
afterAll(async () => {
  await app.close()
  await model.close()
})

test('what an agent has written is listed beside the conversation, and can be read there', async () => {
  await page.click(byId('app-input'))
  await page.type('Plan the roof')
  await page.waitFor(`${byId('app-submit')}:enabled`)
  await page.press('Enter')
  // Nobody has chosen a folder yet, so writing waits for a yes, and says so wherever one goes.
  await page.waitFor(byId('permission-once'))
  // Leaves for a new chat while the question is open; the list of waiting chats must lead back to
  // it.
  await page.press('Control+n')
  await page.click(byId('app-waiting-chats'))
  await page.click(byId('permission-once'))
  await page.waitFor(byId('app-reply'), 'Written.')
  // The windows of these tests are too narrow to begin with the panel open.
  await page.click(byId('app-chat-info-toggle'))
  // Three lines: the heading, the empty one and "Tiles first".
  await page.waitFor(byId('right-sidebar-changes-summary'), '+3')
  await page.click(byId('right-sidebar-output-plan.md'))
  await page.waitFor(byId('chat-info-diff-lines'), '+Tiles first')
  // Switches from the diff to the file itself, hence no plus signs in the text below.
  await page.click(byId('chat-info-preview-switch-mode'))
  expect(await page.text(byId('chat-info-file-content'))).toBe('# Roof\n\nTiles first')
})

test('the last turn can be taken back, with its files, and its prompt can be said better', async () => {
  await page.click('[data-slot=message-actions-more]')
  await page.click(byId('app-undo-turn'))
  // The prompt returns to the input, where the next test goes on typing.
  await page.waitFor(byId('app-input'), 'Plan the roof')
  await page.waitFor(byId('app-thread'), 'Turn undone')
  expect(existsSync(path.join(app.home, 'plan.md'))).toBe(false)
})

test('an answer leads to its files, also from focus mode and by keyboard', async () => {
  // Adds to the restored prompt, which makes it "Plan the roof, please".
  await page.type(', please')
  await page.waitFor(`${byId('app-submit')}:enabled`)
  await page.press('Enter')
  await page.waitFor(byId('app-reply'), 'letter')
  await page.press('Control+.')
  await page.waitFor(byId('app-exit-focus-btn'))
  // The click sets the place from which Tab moves on, so the first stop is the first link of the
  // answer.
  await page.click(byId('app-reply'))
  await page.press('Tab')
  await page.press('Enter')
  // The link has a space in its path and ends in ":3", so this text proves that the path was read
  // whole and the line number split off.
  await page.waitFor(byId('chat-info-file-content'), '# Wall')
  await page.click('[data-file="letter.docx"]')
  // A file without a preview offers to be shown in its folder instead.
  await page.waitFor(byId('chat-info-preview-reveal'))
  await page.waitFor(byId('right-sidebar-output-letter.docx'))
})
