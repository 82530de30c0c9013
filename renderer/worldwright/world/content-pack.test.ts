import { expect, it } from 'vitest'
import { defaultContentPack, resolveModPack, vanillaMars } from './content-pack.ts'
import { createWorldState } from './create-world.ts'
import { pieceCollisionBox } from './piece-boxes.ts'
import { isActorBanned, roleOfActor } from './roles.ts'

it("prefers a world's own mod pack, and falls back to plain Mars", () => {
  const own = { ...vanillaMars, id: 'low-grav-mars', name: 'Mine' }
  const found = [resolveModPack(own.id, defaultContentPack, [own]), resolveModPack(own.id), resolveModPack('unknown')]
  expect(found.map(({ name }) => name)).toEqual(['Mine', 'Low-Grav Mars', 'Vanilla Mars'])
})

it('knows where a piece is in the way', () => {
  const beacon = { id: 'b', kind: 'beacon', x: 2, y: 1, z: 3, rotY: 1 } as const
  const box = pieceCollisionBox({ ...beacon, ownerActorId: '', ownerName: '', createdAtMs: 0 })
  expect(box).toEqual({ id: 'b', minX: 1.6, minY: expect.closeTo(1), minZ: 2.6, maxX: 2.4, maxY: 4.6, maxZ: 3.4 })
})

it('knows people by their id, and those who were banned by their key too', () => {
  const owner = { ownerActorId: 'ada', ownerName: 'Ada', inviteCode: 'CODE' }
  const world = createWorldState({ worldId: 'w', name: '', seed: '', ...owner })
  expect(['ada', 'eve'].map((actorId) => roleOfActor(world, actorId))).toEqual(['owner', 'builder'])
  const ban = { actorId: 'bob', pubKey: 'key', displayName: 'Bob', bannedBy: 'Ada', reason: '', bannedAtMs: 0 }
  const bans = new Map([['bob', ban]])
  const banned = [
    isActorBanned({ bans }, 'bob'),
    isActorBanned({ bans }, 'bobby', 'key'),
    isActorBanned({ bans }, 'eve'),
  ]
  expect(banned).toEqual([true, true, false])
})
