/*
 * Draws the card in a real browser and follows one oauth login, from an address that is refused,
 * through a local one that is allowed, to the callback address handed to onAccepted.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { drawn, play, Stage, show } from '#platform/page/stage.fixture.tsx'
import '../../ui/kit.css'
import { McpElicitationCard } from './mcp-elicitation-card.tsx'

const find = (testId: string) => document.querySelector<HTMLElement>(`[data-testid="${testId}"]`)

test('a sign-in leads only to safe pages, and ends with the address that came back', async () => {
  const accepted: string[] = []
  const { send } = show(Stage, {
    draw: (host) => (
      <McpElicitationCard
        requestKey="k"
        mode="oauth"
        message="Log in"
        url={`http://${host || 'example.org'}/login`}
        onAccepted={({ contentJson }) => accepted.push(contentJson)}
      />
    ),
  })
  // The host is still empty, so the address is plain http to a public name: Accept stays disabled
  // and no link is drawn.
  expect([find('mcp-elicit-accept')!.matches(':disabled'), find('mcp-oauth-open-link')]).toEqual([true, null])
  send(play('localhost:3000'))
  await drawn()
  expect(find('mcp-oauth-open-link')).toHaveProperty('href', 'http://localhost:3000/login')
  // The spaces on both sides must not reach the answer, and Enter submits the form without a
  // click.
  await userEvent.type(find('mcp-oauth-callback-input')!, ' https://a.b/?code=1 {Enter}')
  expect(accepted).toEqual(['{"callbackUrl":"https://a.b/?code=1"}'])
})
