/*
 * Stores the chain of key epochs of an account and the wrapped key bundles that belong to each
 * epoch, and gives the public functions that change them. The devices themselves are `DeviceDoc`
 * rows from the accounts contract. Registering can bring the first epoch, approving can bring an
 * epoch update and a bundle for the new device, and revoking must bring a new directory with
 * replacement bundles. A device then reads the chain and fetches the bundle made for it.
 */
import { DeviceDoc } from './accounts.ts'
import { docOf, group, mutation, query, refusal, table } from './define.ts'
import { flag, list, maybe, number, oneOf, orNull, record, text, texts } from './fields.ts'

/**
 * The keys of end-to-end encryption. Devices make, wrap and check them; the backend keeps the wrapped ones, and lets
 * nobody write with a key of an epoch that is over.
 */

const KeyBundleTargetKind = oneOf('device passkey_prf recovery_kit')

/**
 * Every epoch row needs a `prevEpochHash`, even the first, though `bootstrapInitialEpoch` does not
 * bring one; it also leaves out the epoch's number and `minWriteEpoch`. A bundle is found by
 * account, epoch and `targetId`. `targetKind` is optional and in no index, so a lookup cannot
 * depend on it.
 */
const tables = {
  accountKeyEpochs: table(
    {
      ...text('accountId'),
      ...number('epoch minWriteEpoch'),
      ...text('prevEpochHash epochDirectoryJson'),
      ...maybe(text('epochHistoryBoxEnc')),
      ...text('directorySig'),
      ...maybe(text('createdByDeviceId')),
      ...number('createdMs'),
    },
    { by_account: 'accountId', by_account_epoch: 'accountId epoch' },
  ),
  /** The key of an epoch, wrapped for one device, passkey or recovery kit. */
  deviceKeyBundles: table(
    {
      ...text('accountId'),
      ...number('epoch'),
      ...text('targetId'),
      ...maybe({ targetKind: KeyBundleTargetKind }),
      ...text('wrappedKeyEnvelopeB64'),
      ...maybe(text('createdByDeviceId')),
      ...number('createdMs updatedMs'),
    },
    {
      by_account_epoch: 'accountId epoch',
      by_account_epoch_target: 'accountId epoch targetId',
      by_account_target: 'accountId targetId',
    },
  ),
}
/**
 * Revoking returns this too, so the caller learns the number of the epoch, which it did not send.
 */
const Epoch = docOf(tables.accountKeyEpochs)
/**
 * Carries the key only in its wrapped form.
 */
const Bundle = docOf(tables.deviceKeyBundles)

/**
 * Has no epoch of its own: the bundles of one list share that of the surrounding call. The
 * `keyBundle` of an approval is the reverse, with an epoch but no target.
 */
const KeyBundleUpload = record({
  ...text('targetId'),
  ...maybe({ targetKind: KeyBundleTargetKind }),
  ...text('wrappedKeyEnvelopeB64'),
})

/**
 * `code` is a closed list on which callers can branch, `reason` is free text. A code outside the
 * list does not decode, so both sides must know a new one.
 */
const E2eeDeviceError = refusal('E2eeDeviceError', {
  code: oneOf('INVALID_INPUT DEVICE_NOT_FOUND DEVICE_REVOKED APPROVER_NOT_ACTIVE EPOCH_CONFLICT'),
  ...text('reason'),
})

/**
 * `revokeE2eeDevice` requires `replacementBundles`, though the list may be empty, and its answer
 * counts what was uploaded, which the caller can compare with what it sent. In
 * `getDeviceKeyBundle` the epoch can be left out but the target cannot, and null means that there
 * is no such bundle.
 */
export const e2eeDevices = group('e2eeDevices', {
  tables,
  functions: {
    registerE2eeDevice: mutation(
      {
        ...text('deviceId name platform kemPublicKeyB64 sigPublicKeyB64'),
        ...maybe({
          /** The account's first device brings the first epoch. */
          bootstrapInitialEpoch: record({
            ...text('epochDirectoryJson directorySig'),
            ...maybe({ bundles: list(KeyBundleUpload) }),
          }),
        }),
      },
      DeviceDoc,
      E2eeDeviceError,
    ),
    approveE2eeDevice: mutation(
      {
        ...text('deviceId approvedByDeviceId approvalSig'),
        ...maybe({
          epochUpdate: record({
            ...number('epoch'),
            ...maybe(number('minWriteEpoch')),
            ...text('prevEpochHash epochDirectoryJson directorySig'),
            ...maybe(text('epochHistoryBoxEnc')),
          }),
          keyBundle: record({ ...number('epoch'), ...text('wrappedKeyEnvelopeB64') }),
        }),
      },
      DeviceDoc,
      E2eeDeviceError,
    ),
    revokeE2eeDevice: mutation(
      {
        ...text('deviceId revokedByDeviceId prevEpochHash epochDirectoryJson directorySig'),
        ...maybe(text('epochHistoryBoxEnc')),
        replacementBundles: list(KeyBundleUpload),
        ...maybe({ ...texts('revokedSids'), ...text('reason') }),
      },
      record({ device: DeviceDoc, epoch: Epoch, ...number('uploadedBundles revokedSessionCount') }),
      E2eeDeviceError,
    ),
    listE2eeDevices: query(maybe(flag('includeRevoked')), list(DeviceDoc)),
    /** From the first epoch on. */
    getEpochChain: query(maybe(number('afterEpoch')), list(Epoch)),
    getDeviceKeyBundle: query({ ...maybe(number('epoch')), ...text('targetId') }, orNull(Bundle), E2eeDeviceError),
    uploadDeviceKeyBundle: mutation(
      {
        ...number('epoch'),
        ...text('targetId'),
        ...maybe({ targetKind: KeyBundleTargetKind }),
        ...text('wrappedKeyEnvelopeB64'),
        ...maybe(text('createdByDeviceId')),
      },
      Bundle,
      E2eeDeviceError,
    ),
  },
})
