/*
 * Checks `routes` in both directions, from an address to a tagged route and back, and then that
 * `address` hears what `navigate` and the browser's back button do. The last test works on the
 * page's real history, so the address from before is kept and put back.
 */
import { Effect } from 'effect'
import { afterAll, expect, test } from 'vitest'
import { address, navigate, type RouteOf, routes } from './router.ts'

const site = routes({
  Home: '/',
  ChatIndex: '/chat',
  Conversation: '/chat/:id',
  TeamDoc: '/teams/:teamId/docs/:docId',
  Login: '/login?next&error',
  Settings: '/settings/*',
  NotFound: '/*',
})

// The third entry is given where writing doesn't restore the address: a closing slash, host,
// fragment, undeclared parameter or wildcard rest is lost, and `%zz`, which can't be decoded,
// stays as it is and is then written as `%25zz`.
test.each<[address: string, route: RouteOf<typeof site>, href?: string]>([
  ['/', { _tag: 'Home' }],
  ['/chat/', { _tag: 'ChatIndex' }, '/chat'],
  ['/chat/a%2Fb%20c', { _tag: 'Conversation', id: 'a/b c' }],
  ['https://host.example/teams/t/docs/d#end', { _tag: 'TeamDoc', teamId: 't', docId: 'd' }, '/teams/t/docs/d'],
  ['/login?next=%2Fchat%3Fa&other=1', { _tag: 'Login', next: '/chat?a' }, '/login?next=%2Fchat%3Fa'],
  ['/settings/voice', { _tag: 'Settings' }, '/settings'],
  ['/chat/a/b', { _tag: 'NotFound' }, '/'],
  ['/chat/%zz', { _tag: 'Conversation', id: '%zz' }, '/chat/%25zz'],
])('%s', (given, route, href = given) => {
  expect(site.match(given)).toEqual(route)
  expect(site.href(route)).toBe(href)
})

test('an address that no route fits', () => {
  expect(routes({ Home: '/' }).match('/chat')).toBeNull()
})

const start = location.href
afterAll(() => history.replaceState(null, '', start))

test('the address is told now, after navigating and after going back', async () => {
  const heard: Array<unknown> = []
  const stop = address().start((now) => heard.push(now)) as () => void
  const go = (args: Parameters<typeof navigate>[0]) => Effect.runSync(navigate(args).work as Effect.Effect<void>)
  go({ href: '/chat/a?b#c' })
  go({ href: '/chat/d' })
  go({ href: '/chat/d' })
  go({ href: '/chat/e', replace: true })
  // Listens before going back, since `popstate` comes later, and after `address` does, so `tell`
  // has run once this resolves.
  const wentBack = new Promise((resolve) => window.addEventListener('popstate', resolve, { once: true }))
  history.back() // past the last two, which added no step
  await wentBack
  stop()
  go({ href: start, replace: true })
  expect(heard.slice(1)).toEqual(['/chat/a?b#c', '/chat/d', '/chat/d', '/chat/e', '/chat/a?b#c'])
})
