import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { show } from '#platform/page/stage.fixture.tsx'
import '../../ui/kit.css'
import { McpElicitationCard } from './mcp-elicitation-card.tsx'

const find = (testId: string) => document.querySelector<HTMLElement>(`[data-testid="${testId}"]`)

test('a sign-in leads only to safe pages, and ends with the address that came back', async () => {
  const accepted: string[] = []
  const ask = (url: string) =>
    show(McpElicitationCard, {
      ...{ requestKey: 'k', mode: 'oauth', message: 'Log in', url },
      onAccepted: ({ contentJson }) => accepted.push(contentJson),
    })
  const { unmount } = ask('http://example.org/login')
  expect([find('mcp-elicit-accept')!.matches(':disabled'), find('mcp-oauth-open-link')]).toEqual([true, null])
  await unmount()

  ask('http://localhost:3000/login')
  expect(find('mcp-oauth-open-link')).toHaveProperty('href', 'http://localhost:3000/login')
  await userEvent.type(find('mcp-oauth-callback-input')!, ' https://a.b/?code=1 {Enter}')
  expect(accepted).toEqual(['{"callbackUrl":"https://a.b/?code=1"}'])
})
