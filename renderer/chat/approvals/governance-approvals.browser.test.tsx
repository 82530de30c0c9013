/*
 * Runs the approvals drawer in a real browser against a replaced fetch that plays the cloud. The
 * first test votes, checks what was asked and in which order, then takes the cloud away and
 * expects the lists to stay. The second starts without the cloud and expects a failure, but no
 * claim that nothing is waiting.
 */
import '../../ui/kit.css'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { show } from '#platform/page/stage.fixture.tsx'
import { GovernanceApprovals } from './governance-approvals.tsx'

const request = { action: 'Deploy', approvals_required: 1, can_review: true, can_resume: true }
/**
 * It has neither a label nor a selector, so the card has to fall back to targetUrl for its target.
 */
const approval_card = {
  title: 'Buy',
  origin: 'https://shop.example',
  actionKind: 'click',
  targetUrl: 'https://shop.example/b',
}

/** The cloud: one vote lets an action run. */
function openCloud() {
  // The tests change this object while the drawer runs; the replaced fetch reads it anew on each
  // call.
  const cloud = { isAway: false, asked: [] as string[], requests: [{ ...request, request_id: 'r', state: 'pending' }] }
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (_, init) => {
    const { action, input } = JSON.parse(String(init?.body))
    // Drops the first part of the action's name and keeps the rest with its input, as one string
    // that is easy to compare.
    cloud.asked.push(`${action.split('.').slice(1).join('.')} ${JSON.stringify(input)}`)
    if (cloud.isAway) return Response.json({ error: 'The cloud rests.' }, { status: 503 })
    if (action.endsWith('list')) return Response.json({ result: { requests: cloud.requests } })
    if (action.endsWith('pending_approvals')) {
      return Response.json({ result: { approvals: [{ approval_id: 'b', paused_at_index: 2, approval_card }] } })
    }
    // The list asked for after a vote comes back empty, which is how the test sees that the drawer
    // has loaded again.
    if (action.endsWith('decide')) cloud.requests = []
    return Response.json({ result: { state: 'approved' } })
  })
  return cloud
}

test('a vote lets the action go on, and without the cloud the lists stay', async () => {
  const cloud = openCloud()
  show(GovernanceApprovals, { scope: 'project', scopeId: 'p', onClosed() {} })
  const drawer = page.getByTestId('governance-approvals-drawer')
  // One pending request and one paused browser action make 2.
  await expect.element(drawer).toHaveAttribute('data-pending-count', '2')
  await expect.poll(() => drawer.element().textContent).toContain('click: https://shop.example/b')
  // Forgets the calls of the first load, so that the vote is the first entry.
  cloud.asked.length = 0
  await userEvent.click(page.getByTestId('access-request-approve-r'))
  await expect
    .poll(() => page.getByTestId('approvals-notice').element().textContent)
    .toContain('Access request r approved and resumed.')
  // Only the first two count here, since the drawer then loads its lists again and adds more
  // calls.
  expect(cloud.asked.slice(0, 2)).toEqual([
    'access_request.decide {"request_id":"r","decision":"approve"}',
    'access_request.resume {"request_ids":["r"]}',
  ])
  await expect.poll(() => drawer.element().textContent).toContain('No governance access requests in this scope.')

  cloud.isAway = true
  await userEvent.click(page.getByTestId('approvals-refresh-btn'))
  await expect.poll(() => page.getByTestId('approvals-failure').element().textContent).toContain('The cloud rests.')
  await expect.element(page.getByTestId('browser-approval-card-b')).toBeVisible()
  await userEvent.click(page.getByTestId('browser-approval-deny-b'))
  await expect.poll(() => page.getByTestId('approvals-notice').element().textContent).toContain('The cloud rests.')
  expect(cloud.asked).toContain('browser.resolve_approval {"approval_id":"b","decision":"deny","auto_resume":false}')
})

test('nobody is told that there is nothing to allow while nobody knows', async () => {
  openCloud().isAway = true
  show(GovernanceApprovals, { scope: 'account', scopeId: 'a', onClosed() {} })
  await expect.element(page.getByTestId('approvals-failure')).toBeVisible()
  // Neither the sentence for an empty list nor a badge with 0 may appear, as both would claim
  // knowledge.
  expect(document.body.textContent).not.toMatch(/No governance|0/)
})
