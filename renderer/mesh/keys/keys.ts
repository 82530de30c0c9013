/*
 * Creates, rotates, changes and revokes API keys, and holds the list and the newest secret in the
 * model. Creation and rotation are one request that differs in whether an old key is given; tier
 * changes and revocations share one Settled handler. Successful answers are put into the list at
 * once and the list is then reloaded, while failures just end the work with an error.
 */
import { set } from '#platform/page/index.ts'
import { CreateApiKey, RevokeApiKey, UpdateApiKey } from '../commands.ts'
import { type KeyMessages, type MeshHandlers, type MeshPageModel, Msg, type Work } from '../page-shape.ts'
import type { MeshApiKey } from '../records.ts'
import { begin, end, failure, info, load, loaded, success } from '../steps.ts'

export const keyHandlers: MeshHandlers<KeyMessages> = {
  SettledApiKeys: (model, { answer }) => loaded(model, 'keys', answer, ({ keys }) => ({ keys })),
  ChangedApiDefaultMinTier: (model, { tier }) => set(model, { keyTier: tier }),

  ClickedCreateApiKey: (model, { old }) => {
    // A rotated key passes on its label and tier. A new one is numbered by the usable keys, so
    // with two of them it becomes "Mesh Key 3"; it is `keyId`, not the label, that tells keys
    // apart.
    const wanted = old
      ? { label: old.label, minTier: old.minTier, rotateKeyId: old.keyId }
      : { label: `Mesh Key ${usableKeys(model).length + 1}`, minTier: model.keyTier }
    return [begin(model, workOn(old)), CreateApiKey(wanted).as((answer) => Msg.SettledCreateApiKey({ old, answer }))]
  },
  SettledCreateApiKey: (model, { old, answer: { value, error } }, _, { now }) => {
    if (!value) return end(model, workOn(old), failure(error))
    const { key, secret, rotatedKeyId } = value
    // The replaced key is marked as revoked here, so `usableKeys` drops it before the reload has
    // answered. For a plain creation `rotatedKeyId` is null and no entry changes.
    const others = model.keys?.map((known) => (known.keyId === rotatedKeyId ? { ...known, revokedAtMs: now } : known))
    const ended = end(model, workOn(old), success(rotatedKeyId === null ? 'API key created.' : 'API key rotated.'))
    // The secret is kept beside the list, not in it, until it is dismissed or the next new key
    // takes its place.
    const changes = { keys: [key, ...(others ?? [])], newKey: { secret, label: key.label } }
    return load(set(ended, changes), 'keys')
  },
  DismissedNewlyMintedKey: (model) => set(model, { newKey: null }),

  // The success notice travels with the request, since the shared Settled handler could not
  // otherwise tell a tier change from a revocation.
  ChangedApiKeyMinTier: (model, { keyId, tier }) => [
    begin(model, `key:${keyId}`),
    UpdateApiKey({ keyId, minTier: tier }).as((answer) =>
      Msg.SettledUpdateApiKey({ keyId, answer, done: success('Key privacy tier updated.') }),
    ),
  ],
  ClickedRevokeApiKey: (model, { keyId }) => [
    begin(model, `key:${keyId}`),
    RevokeApiKey({ keyId }).as((answer) => Msg.SettledUpdateApiKey({ keyId, answer, done: info('API key revoked.') })),
  ],
  SettledUpdateApiKey: (model, { keyId, done, answer: { value: key, error } }) => {
    const ended = end(model, `key:${keyId}`, key ? done : failure(error))
    if (!key) return ended
    // Keys not loaded yet stay null, so the tab goes on waiting and doesn't claim that there are
    // none.
    return load(set(ended, { keys: ended.keys?.map((known) => (known.keyId === keyId ? key : known)) ?? null }), 'keys')
  },
}

/**
 * Must give the same name when the work begins and when it ends, or the controls that look it up
 * would stay busy.
 */
const workOn = (old: MeshApiKey | undefined): Work => (old ? `key:${old.keyId}` : 'new-key')

export const usableKeys = ({ keys }: Pick<MeshPageModel, 'keys'>): readonly MeshApiKey[] =>
  keys?.filter(({ revokedAtMs }) => revokedAtMs === null) ?? []
