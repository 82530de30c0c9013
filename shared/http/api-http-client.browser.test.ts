/*
 * Asks the page's origin for this test's own source, without the leading slash, which the client
 * must put back.
 */
import { expect, test } from 'vitest'
import { apiHttpClientFacade } from './api-http-client.ts'

test('a page asks its own origin for a path', async () => {
  const source = new URL(import.meta.url).pathname
  const response = await apiHttpClientFacade.fetch(source.slice(1))
  expect(response.status).toBe(200)
  expect(await response.text()).toContain('apiHttpClientFacade')
})
