/*
 * Plays the registry for an account kept in this browser, behind the same transport interface that
 * the device manager calls. Each method loads the ledger, checks its rules, and where it changes
 * something saves a new ledger in one go, so a refused call leaves the stored one untouched.
 * Devices move from pending to active to revoked, and epochs are only appended. Bundles are found
 * by epoch and target.
 */
import { epochHashOf } from '../keys/epoch-directory.ts'
import { deviceTarget } from '../keys/key-bundle.ts'
import { E2eeDeviceError, E2eeEpochError } from './errors.ts'
import { type LocalKeyLedger, loadLocalKeyLedger, saveLocalKeyLedger } from './local-key-ledger.ts'
import type { E2eeDeviceRecord, E2eeRpcTransport, KeyBundleRecord, KeyEpochRecord } from './registry.ts'

/** The registry of an account that isn't in the cloud: it has the backend's rules, for this browser alone. */
export function LocalE2eeRegistry(accountId: string): E2eeRpcTransport {
  // Read anew for each call, so no state is kept between calls here.
  const load = () => loadLocalKeyLedger(accountId)
  const save = (ledger: LocalKeyLedger) => saveLocalKeyLedger(accountId, ledger)
  const bundlesAt = (epoch: number, bundles: readonly Omit<KeyBundleRecord, 'accountId' | 'epoch'>[]) =>
    bundles.map(({ targetId, targetKind = 'recovery_kit', wrappedKeyEnvelopeB64 }): KeyBundleRecord => {
      // Picks the fields by name, so extra ones in the input aren't stored. A bundle without a
      // kind counts as a recovery kit.
      return { accountId, epoch, targetId, targetKind, wrappedKeyEnvelopeB64 }
    })

  return {
    async registerE2eeDevice({ bootstrapInitialEpoch: founding, ...told }) {
      const { devices, epochs, bundles } = load()
      const known = devices.find(({ deviceId }) => deviceId === told.deviceId)
      // Revocation is permanent: the same device id can't come back by registering again.
      if (known?.status === 'revoked') throw revoked(told.deviceId, 'DeviceRevokedError: DEVICE_REVOKED')
      // An account is founded once. Registering without a founding is still welcome when epochs
      // exist.
      if (founding && epochs.length > 0) {
        throw new E2eeEpochError({
          currentEpoch: epochs.length,
          reason: 'BOOTSTRAP_CONFLICT',
          message: 'BootstrapConflict: Epoch 1 already exists',
        })
      }
      // A founder is active at once and approves itself. Otherwise a known device keeps its
      // status, so an active one that registers again stays active, and a new one starts as
      // pending.
      const device: E2eeDeviceRecord = {
        accountId,
        deviceId: told.deviceId,
        name: told.name,
        platform: told.platform,
        kemPublicKeyB64: told.kemPublicKeyB64,
        sigPublicKeyB64: told.sigPublicKeyB64,
        status: founding ? 'active' : (known?.status ?? 'pending'),
        ...(founding && { approvedByDeviceId: told.deviceId }),
      }
      const first: KeyEpochRecord[] = founding
        ? [
            {
              accountId,
              epoch: 1,
              minWriteEpoch: 1,
              prevEpochHash: '',
              epochDirectoryJson: founding.epochDirectoryJson,
              directorySig: founding.directorySig,
              createdByDeviceId: told.deviceId,
              createdMs: Date.now(),
            },
          ]
        : []
      // Device, epoch and bundles are saved together, so a founding isn't stored by halves.
      save({
        devices: withDevice(devices, device),
        epochs: [...epochs, ...first],
        bundles: withBundles(bundles, bundlesAt(1, founding?.bundles ?? [])),
      })
      return device
    },

    async approveE2eeDevice({ deviceId, approvedByDeviceId, approvalSig, keyBundle }) {
      const ledger = load()
      const known = deviceOf(ledger, deviceId)
      if (known.status === 'revoked') throw revoked(deviceId, 'Cannot approve a permanently revoked device')
      const device: E2eeDeviceRecord = { ...known, status: 'active', approvedByDeviceId, approvalSig }
      const targetId = deviceTarget(deviceId)
      // The bundle is filed under the device's own target, where getDeviceKeyBundle finds it.
      // Approving without one changes the device only.
      const added = keyBundle ? bundlesAt(keyBundle.epoch, [{ targetId, targetKind: 'device', ...keyBundle }]) : []
      save({
        ...ledger,
        devices: withDevice(ledger.devices, device),
        bundles: withBundles(ledger.bundles, added),
      })
      return device
    },

    async revokeE2eeDevice({ deviceId, revokedByDeviceId, replacementBundles, revokedSids, ...next }) {
      const { devices, epochs, bundles } = load()
      const known = deviceOf({ devices }, deviceId)
      const last = epochs.at(-1)
      if (!last) {
        const message = 'No initial epoch exists to rotate'
        throw new E2eeEpochError({ currentEpoch: 0, reason: 'NO_INITIAL_EPOCH', message })
      }
      // The new epoch must build on the one stored last. If two revocations both start from epoch
      // 3, the first stores 4 and the second, which still carries the hash of 3, is refused.
      if (epochHashOf(last) !== next.prevEpochHash) {
        const message = 'Epoch prevEpochHash mismatch'
        throw new E2eeEpochError({ currentEpoch: last.epoch, reason: 'PREV_EPOCH_HASH_MISMATCH', message })
      }
      // After epoch 3 comes 4, and minWriteEpoch rises to 4 with it.
      const number = last.epoch + 1
      const { prevEpochHash, epochDirectoryJson, directorySig, epochHistoryBoxEnc } = next
      const epoch: KeyEpochRecord = {
        accountId,
        epoch: number,
        minWriteEpoch: number,
        prevEpochHash,
        epochDirectoryJson,
        directorySig,
        ...(epochHistoryBoxEnc !== undefined && { epochHistoryBoxEnc }),
        createdByDeviceId: revokedByDeviceId,
        createdMs: Date.now(),
      }
      // The record is kept and marked, since registering and approving look at it to refuse the
      // device.
      const device: E2eeDeviceRecord = { ...known, status: 'revoked', revokedAtMs: Date.now() }
      save({
        devices: withDevice(devices, device),
        epochs: [...epochs, epoch],
        bundles: withBundles(bundles, bundlesAt(number, replacementBundles)),
      })
      // Counts one session when no list was given; an empty list counts as 0.
      const revokedSessionCount = revokedSids?.length ?? 1
      return { device, epoch, uploadedBundles: replacementBundles.length, revokedSessionCount }
    },

    async listE2eeDevices({ includeRevoked = false } = {}) {
      return load().devices.filter(({ status }) => includeRevoked || status !== 'revoked')
    },

    async getEpochChain({ afterEpoch = 0 } = {}) {
      // The bound is exclusive: afterEpoch 3 gives 4 and later, and the default 0 gives the whole
      // chain. Filtering makes a new array, so sorting leaves the loaded ledger alone.
      const later = load().epochs.filter(({ epoch }) => epoch > afterEpoch)
      return later.sort((a, b) => a.epoch - b.epoch)
    },

    async getDeviceKeyBundle({ targetId, ...asked }) {
      const { epochs, bundles } = load()
      // Without an epoch in the question, the newest one is meant.
      const epoch = asked.epoch ?? epochs.at(-1)?.epoch ?? 1
      return bundles.find((bundle) => bundle.epoch === epoch && bundle.targetId === targetId) ?? null
    },

    async uploadDeviceKeyBundle(bundle) {
      const ledger = load()
      // One bundle in gives one out, which is why the assertions below hold.
      const [added] = bundlesAt(bundle.epoch, [bundle])
      save({ ...ledger, bundles: withBundles(ledger.bundles, [added!]) })
      return added!
    },

    // Conversations of such an account are stored by the program itself.
    async applyEncryptedSync() {
      return { kind: 'ok', replayed: false }
    },
  }
}

/**
 * Asks for the devices only, so that a caller needn't pass a whole ledger.
 */
function deviceOf({ devices }: Pick<LocalKeyLedger, 'devices'>, deviceId: string): E2eeDeviceRecord {
  const device = devices.find((known) => known.deviceId === deviceId)
  if (device) return device
  const [code, message] = ['DEVICE_NOT_FOUND', `Device ${deviceId} not found`]
  throw new E2eeDeviceError({ deviceId, code, reason: code, message })
}

const revoked = (deviceId: string, message: string) =>
  new E2eeDeviceError({ deviceId, code: 'DEVICE_REVOKED', reason: 'DEVICE_REVOKED', message })

/**
 * A known device is replaced in its place and a new one goes to the end, so the order stays and no
 * id appears twice.
 */
const withDevice = (devices: readonly E2eeDeviceRecord[], device: E2eeDeviceRecord) =>
  devices.some(({ deviceId }) => deviceId === device.deviceId)
    ? devices.map((known) => (known.deviceId === device.deviceId ? device : known))
    : [...devices, device]

/** A new one replaces that of the same epoch and target. */
const withBundles = (bundles: readonly KeyBundleRecord[], added: readonly KeyBundleRecord[]) => {
  // Both have to match: a new bundle for a target at epoch 4 leaves its bundle of epoch 3 in
  // place.
  const isReplaced = (old: KeyBundleRecord) =>
    added.some(({ epoch, targetId }) => epoch === old.epoch && targetId === old.targetId)
  return [...bundles.filter((bundle) => !isReplaced(bundle)), ...added]
}
