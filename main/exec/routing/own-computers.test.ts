/*
 * Runs the gate for tailnet addresses against a made-up status with computers of the same owner,
 * one that is offline and one of somebody else. It asks about the same addresses before and after
 * they are typed, then stops the tailnet. The order matters, because typed addresses and the last
 * answer stay in the one `computers` object.
 */
import { expect, test, vi } from 'vitest'
import { OwnComputers } from './own-computers.ts'

const computer = (UserID: number, address: string, Online = true) => ({ UserID, Online, TailscaleIPs: [address] })

test('only a computer of the same owner is spoken to, or one that the person named by its address', async () => {
  const status = {
    BackendState: 'Running',
    Self: { UserID: 7, TailscaleIPs: ['100.64.0.9'] },
    Peer: {
      lab: { UserID: 7, Online: true, TailscaleIPs: ['100.64.0.1', 'fd7a:115c:a1e0::1'] },
      off: computer(7, '100.64.0.2', false),
      friend: computer(8, '100.64.0.3'),
    },
  }
  // Turned into JSON at each call, so a later change of `status` shows in the next answer.
  const ask = vi.fn(async () => JSON.stringify(status))
  const computers = new OwnComputers(ask)
  const isAdmitted = (address: string) =>
    computers.admit(address).then(
      () => true,
      () => false,
    )
  for (const own of ['http://100.64.0.1:47110', 'http://[fd7a:115c:a1e0::1]:47110', 'https://lab.tail.ts.net']) {
    expect(await isAdmitted(own), own).toBe(true)
  }
  // The first address asks, the second uses that answer, and `https` needs none.
  expect(ask).toHaveBeenCalledTimes(1)
  for (const strange of ['http://100.64.0.2', 'http://100.64.0.3', 'http://100.64.0.4']) {
    expect(await isAdmitted(strange), strange).toBe(false)
    computers.noteTyped(strange)
  }
  computers.noteTyped('http://100.64.0.9')
  // Typing helps only where a computer is online: 2 is off and 4 is unknown.
  expect(await Promise.all([2, 3, 4, 9].map((number) => isAdmitted(`http://100.64.0.${number}`)))).toEqual([
    false,
    true,
    false,
    true,
  ])

  // When the tailnet is left, its program still names the computers that it knew.
  status.BackendState = 'Stopped'
  // Eleven seconds on, the last answer is older than the ten allowed, so the program is asked
  // again.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 11_000 })
  try {
    await expect(computers.admit('http://100.64.0.1')).rejects.toThrow("Tailscale isn't running here")
  } finally {
    vi.useRealTimers()
  }
})
