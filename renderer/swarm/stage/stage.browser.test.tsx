/*
 * Runs the swarm stage and the read-only monitor in a real browser and works them as a person
 * would. The first test follows the pyramid from a failed load through hover, zoom, drag and a
 * failed refresh, the second goes through the cards of the peer graph, the third through the hosts
 * of the monitor. The first two share one seeding status. Each test finds elements by their test
 * ids.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { show } from '#platform/page/stage.fixture.tsx'
import { normalizeSwarmSeedingSnapshot } from '#shared/contracts/swarm-summary.ts'
import { buildSwarmPyramid } from '#shared/swarm/pyramid.ts'
import '../../ui/kit.css'
import { hostGlobals } from '../../host-bridge/host-globals.ts'
import { SwarmMonitor } from './monitor.tsx'
import { seedingOf } from './stage.fixture.ts'
import { SwarmStage } from './swarm-stage.tsx'

/**
 * Only the first peer names a torrent, so only its card can lead to a transfer.
 */
const seeding = seedingOf({
  torrents: [{ id: 't1', displayName: 'phi-3-mini.gguf', state: 'seeding' }],
  peers: [
    { id: 'p1', torrentId: 't1', endpoint: '127.0.0.1:1', client: 'Anna', isLan: true, uploadBytesPerSec: 5e6 },
    { id: 'p2', endpoint: '127.0.0.1:2', client: 'Ben' },
  ],
})

/**
 * The `!` hides a null from the types alone: an element that isn't there still comes back as null,
 * which the tests wait on or check.
 */
const byTestId = (element: HTMLElement) => (testId: string) =>
  element.querySelector<HTMLElement>(`[data-testid="${testId}"]`)!

test('the pyramid shows who belongs together, and stays where a person has moved it', async () => {
  // The first category counts as the person's own through its model: 'phi-3' is part of
  // 'phi-3-mini.gguf'. 'Image' is among the words that don't count.
  const view = buildSwarmPyramid([
    { name: 'Small/fast', seeders: 20, downloaders: 0, topModels: ['org/phi-3'] },
    { name: 'Image', seeders: 5, downloaders: 5 },
  ])
  // Taken one by one: the first load fails, the retry gets the view, and each later call finds the
  // list empty and fails.
  const answers = [
    { ok: false, error: 'No catalogue' },
    { ok: true, view },
  ]
  hostGlobals.__vxIdeBridge = { platform: 'desktop', invokeIde: async () => answers.shift() ?? { ok: false } }
  // The next test relies on there being no bridge.
  onTestFinished(() => {
    delete hostGlobals.__vxIdeBridge
  })
  const { element } = show(SwarmStage, { seeding })
  const find = byTestId(element)
  const part = (name: string) => find(`swarm-driftmark-pyramid-${name}`)
  // The last child is the wide circle for the pointer, which lies over shape and name.
  const circle = (group: string) => part(`group-${group}`).lastElementChild!
  await vi.waitFor(() => expect(element.textContent).toContain('No catalogue'))
  await userEvent.click(part('retry'))
  await vi.waitFor(() => expect(part('stage')).not.toBeNull())

  const marked = [...element.querySelectorAll('[data-marked]')].map((group) => group.getAttribute('aria-label'))
  expect(marked).toEqual(['Seeding, you', 'Small/fast, you'])

  // The id is written for test ids, where each character other than a letter, digit, `_` or `-`
  // becomes `_`.
  await userEvent.hover(circle('c_Small_fast'))
  await vi.waitFor(() => expect(part('inspector').textContent).toContain('org/phi-3'))
  // Only groups are asked for, as flows carry `data-near` too.
  const near = [...element.querySelectorAll('g[data-near="true"]')].map((group) => group.getAttribute('aria-label'))
  expect(near).toEqual(['Seeding, you', 'Small/fast, you'])

  await userEvent.click(part('zoom-in'))
  const place = () => part('viewport').getAttribute('transform')
  const zoomed = place()
  expect(part('zoom-readout').textContent).toBe('130%')
  // A selection redraws the pyramid, yet the transform has to stay, since `ZoomAndPan` wrote it
  // and not the render.
  await userEvent.click(circle('b_2'))
  expect([part('group-b_2').ariaPressed, place()]).toEqual(['true', zoomed])

  // Starts on a circle on purpose: the drag must move the drawing without its closing click
  // selecting that circle.
  await userEvent.dragAndDrop(circle('s_seeder'), circle('c_Image'))
  expect(place()).not.toBe(zoomed)
  expect([part('group-b_2').ariaPressed, part('group-s_seeder').ariaPressed]).toEqual(['true', 'false'])
  const moved = place()
  // This is the third call, which fails. The old drawing stays up, with its place.
  await userEvent.click(find('swarm-pyramid-refresh'))
  await vi.waitFor(() => expect(element.textContent).toContain('Refresh failed'))
  expect(place()).toBe(moved)
  await userEvent.click(part('zoom-reset'))
  expect(part('zoom-readout').textContent).toBe('100%')
  // Groups must also work without a pointer, by focus and Enter.
  part('group-s_seeder').focus()
  await userEvent.keyboard('{Enter}')
  expect(part('group-s_seeder').ariaPressed).toBe('true')
})

test('a peer leads to what it shares', async () => {
  const opened = vi.fn()
  const steered = vi.fn()
  const { element } = show(SwarmStage, { seeding, onOpenedTransfer: opened, onSteeredAll: steered })
  const find = byTestId(element)
  const card = () => find('swarm-node-card')
  await vi.waitFor(() => expect(find('swarm-graph-node-you')).toBeTruthy()) // there is no catalogue to look at
  await userEvent.click(find('swarm-graph-node-you'))
  expect(card().textContent).toContain('2 peers')
  // With a torrent that isn't paused, the button of the own card is the one that pauses all.
  await userEvent.click(card().querySelector('button')!)
  expect(steered).toHaveBeenCalledWith(expect.objectContaining({ action: 'pauseAll' }))

  await userEvent.click(find('swarm-graph-node-p2'))
  expect(card().querySelector('button')).toBeNull()
  await userEvent.click(find('swarm-graph-node-p1'))
  // 5e6 bytes per second, shown in units of a million.
  expect(card().textContent).toContain('5.0 MB/s up')
  await userEvent.click(card().querySelector('button')!)
  expect(opened).toHaveBeenCalledWith(expect.objectContaining({ id: 't1' }))
})

test('another page shows what the computers of the account have told', async () => {
  const host = (id: string, online: boolean, told: object) => {
    const swarmSummary = normalizeSwarmSeedingSnapshot({ updatedAtMs: Date.now(), ...told })!
    return { id, label: id, online, lastSeenMs: 0, swarmSummary }
  }
  // Uploaded by verified is 3e9 / 2e9, the ratio of 1.50 expected below.
  const torrent = { displayName: 'a.gguf', state: 'seeding', totalBytes: 2e9, verifiedBytes: 2e9, uploadedBytes: 3e9 }
  // The first host has no summary and must not turn up in the switcher. The other two differ in
  // being online and in having torrents.
  const hosts = [
    { id: 'silent', label: 'silent', online: true, lastSeenMs: 0 },
    host('Laptop', false, { torrents: [{ id: 't', ...torrent }] }),
    host('Studio', true, { enabled: true }),
  ]
  const wantedNews = vi.fn()
  const { element } = show(SwarmMonitor, { hosts, onWantedNews: wantedNews })
  const find = byTestId(element)
  expect(find('swarm-readonly-host-switcher').textContent).toBe('LaptopHost offlineStudioUpdated just now')
  // The page opens on the host that is online, though it comes after the offline one and has no
  // torrents.
  expect(find('swarm-readonly-no-torrents').textContent).toBe('Swarm idle')
  // What an offline host told last can still be opened.
  await userEvent.click(find('swarm-readonly-host-pill-Laptop').querySelector('button')!)
  await userEvent.click(find('swarm-readonly-row-t').querySelector('button')!)
  expect(find('swarm-readonly-details-t').textContent).toContain('ratio 1.50x')
  await userEvent.click(find('swarm-readonly-refresh-btn'))
  expect(wantedNews).toHaveBeenCalledOnce()
})
