/*
 * Plays one long session in a real browser, with a game controller, an input controller and the
 * mounted screen, but no picture behind them. Clicks and typing go through the page as a player's
 * would, and the checks look both at the page and at the game's state. The steps share one world,
 * so each starts from what the earlier ones left: the new name, the protected zone, and the saved
 * snapshot that the last steps alter and put back.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { AudioEngine } from '../audio/audio-engine.ts'
import { WorldwrightClientController } from '../client/controller.ts'
import { WorldwrightInputController } from '../input/input-controller.ts'
import { mountWorldwrightHud } from './hud.tsx'

const noPicture = { backend: 'canvas2d', botGlbLoaded: false, botTriangles: 0, drawCalls: 0, triangles: 0 } as const

test('the screen follows the game, keeps what is typed, and offers each player what they may do', async () => {
  // The same browser may have played before: a beacon that stands there already can't be placed again.
  indexedDB.deleteDatabase('vantrel_worldwright_worlds_v1')
  localStorage.clear()
  const game = new WorldwrightClientController(new AudioEngine())
  await game.init(noPicture)
  const input = new WorldwrightInputController()
  const root = document.body.appendChild(document.createElement('div'))
  const hud = mountWorldwrightHud(root, { game, input, importWorld() {}, pickModel() {} })

  await page.getByRole('button', { name: '4 Beacon' }).click()
  // The notice goes after a few seconds, perhaps before a busy machine says that it has clicked.
  const notice = expect.element(page.getByText('Explorer placed beacon')).toBeVisible()
  await page.getByTitle('Place (E)').click()
  await notice
  // Slots count from 0, so the button that says 4 is slot 3.
  expect(input.selectedSlot).toBe(3)

  await page.getByRole('button', { name: 'Worlds' }).click()
  const name = page.getByLabelText('World name')
  await userEvent.fill(name, '火星')
  // While an input method is composing, Enter only accepts the characters it offers. It must not
  // submit the name, so the world keeps its old one until the plain Enter below.
  const choosing = new KeyboardEvent('keydown', { key: 'Enter', isComposing: true, bubbles: true })
  name.element().dispatchEvent(choosing)
  expect(game.state.world.manifest.name).toBe('Mars-42 Outpost')
  await userEvent.keyboard('{Enter}')
  expect(game.state.world.manifest.name).toBe('火星')

  await page.getByRole('button', { name: 'Share' }).click()
  const zone = page.getByLabelText('Zone name')
  await userEvent.fill(zone, 'Home')
  // A notice changes the game's state and has the screen drawn again. The typed text lives in the
  // screen's own model and must outlast that.
  game.notify('Something else')
  await expect.element(page.getByText('Something else')).toBeVisible()
  await expect.element(zone).toHaveValue('Home')
  await page.getByRole('button', { name: 'Protect zone' }).click()
  await vi.waitFor(() => expect([...game.state.world.claims.values()]).toMatchObject([{ label: 'Home' }]))

  const { snapshot } = game.state.localWorlds[0] ?? {}
  if (!snapshot) throw new Error('The world was not saved.')

  const bob = { actorId: 'bob', displayName: 'Bob', pubKey: '', role: 'builder' as const, joinedAtMs: 0 }
  game.applyCustomContentSnapshot({ ...snapshot, members: [...snapshot.members, bob] })
  // The second click of a double click must not answer the question that the first one brings up,
  // so nobody is banned yet.
  await page.getByRole('button', { name: 'Ban and undo' }).dblClick()
  const ban = page.getByRole('button', { name: 'Ban Bob and undo?' })
  await expect.element(ban).toBeVisible()
  expect(game.state.world.bans.size).toBe(0)
  // The question takes no press at first: wait until neither the button nor anything around it is
  // marked as disabled.
  await expect.poll(() => ban.element().closest('[aria-disabled]')).toBeNull()
  await ban.click()
  expect([...game.state.world.bans.keys()]).toEqual(['bob'])

  // With another owner, and every player a builder, this player no longer manages the world. The
  // zone form has to go, while the drawer stays open with what a builder may still do.
  const manifest = { ...snapshot.manifest, ownerActorId: 'somebody-else' }
  const players = snapshot.players.map((player) => ({ ...player, role: 'builder' as const }))
  game.applyCustomContentSnapshot({ ...snapshot, manifest, players })
  await expect.element(zone).not.toBeInTheDocument()
  await expect.element(page.getByRole('button', { name: 'Share world' })).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('button', { name: 'Share world' })).not.toBeInTheDocument()
  await hud.unmount()
})
