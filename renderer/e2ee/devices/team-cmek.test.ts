/*
 * Runs registration and eviction against a fake registry whose `post` gives the same sparse answer
 * each time, so most expected fields come from the defaults and the trimmed input.
 */
import { expect, test, vi } from 'vitest'
import { evictTeamCmekCache, registerTeamCmek } from './team-cmek.ts'

test("a team's own key is registered and asked for anew, and refusals say why", async () => {
  const post = vi.fn(
    async (_path: string, _body: object, _failure: string): Promise<unknown> => ({
      cmkKeyId: 'k',
      status: 'unreachable',
    }),
  )
  const registry = { post, choose: vi.fn() }
  // The slash must arrive as `%2F` in the path, and the blank email must be left out of the body.
  const key = { teamId: ' a/b ', kmsKeyResource: ' r ', kmsProvider: 'gcp_kms', serviceAccountEmail: ' ' } as const
  const result = { cmkKeyId: 'k', teamId: 'a/b', kmsKeyResource: 'r', keyEpoch: 1, status: 'unreachable' }
  expect(await registerTeamCmek(registry, key)).toMatchObject({ ok: true, result })
  expect(post).toHaveBeenLastCalledWith(
    '/api/teams/a%2Fb/cmk',
    { kmsKeyResource: 'r', kmsProvider: 'gcp_kms' },
    'CMEK verification failed',
  )
  // The answer has neither `ok` nor a count, hence true and 0.
  expect(await evictTeamCmekCache(registry, 'a')).toEqual({
    ok: true,
    result: { ok: true, teamId: 'a', evictedCount: 0 },
  })

  post.mockRejectedValueOnce(new Error('No such key.'))
  expect(await registerTeamCmek(registry, key)).toEqual({ ok: false, message: 'No such key.' })
  expect(await registerTeamCmek(registry, { ...key, teamId: ' ' })).toMatchObject({ ok: false })
  // Two registrations and one eviction were posted; the blank team was refused before any request.
  expect(post).toHaveBeenCalledTimes(3)
})
