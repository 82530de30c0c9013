/*
 * Joins what the registry lists for an account with what this device's manager knows, as one plain
 * object. `takeSnapshot` asks for epochs and devices side by side, then reads the manager, the
 * identity and the pending request without another await, so those values belong to one moment. A
 * registry request that fails doesn't reject the snapshot: its part stays empty and the reason
 * goes into `registryError`.
 */
import { base64Decode } from '#shared/text/base64.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { extractErrorText } from '../../base/error-text.ts'
import { computeSasCode } from '../keys/sas-code.ts'
import type { E2eeAccountState } from './account-states.ts'
import { isPasskeyPrfAvailable } from './passkey-prf.ts'
import type { E2eeDeviceRecord, E2eeTransportChoice } from './registry.ts'

/** How an account's encryption stands, seen from this device. */
export interface E2eeSecuritySnapshot {
  readonly accountId: string
  readonly currentDeviceId: string
  readonly currentDeviceName: string
  readonly currentPlatform: string
  readonly currentDeviceSasCode: string
  readonly hasPasskeySupport: boolean
  readonly passkeyCredentialId: string | null
  readonly remoteEpochCount: number
  /** 0 when the account has none. */
  readonly latestRemoteEpoch: number
  readonly unlockedEpoch: number
  readonly isUnlocked: boolean
  readonly isRevoked: boolean
  /**
   * Also true on a locked device when the account has an epoch. If the chain couldn't be fetched
   * and the device is locked, this is false, so read it together with `registryError`.
   */
  readonly e2eeEnabled: boolean
  readonly pendingSasCode: string | null
  readonly pendingQrString: string | null
  /** This one first, then those that wait. */
  readonly devices: readonly E2eeDeviceRow[]
  readonly transportMode: E2eeTransportChoice['transportMode']
  /** Why the registry told nothing; then the account may have devices and epochs all the same. */
  readonly registryError: string | null
}

export interface E2eeDeviceRow {
  readonly deviceId: string
  readonly name: string
  readonly platform: string
  readonly status: E2eeDeviceRecord['status']
  readonly isCurrentDevice: boolean
  readonly sasCode: string
  /**
   * The account's latest epoch, given to active devices only. It is null for pending and revoked
   * ones, and for everyone while no epoch is known.
   */
  readonly activeEpoch: number | null
  readonly approvedByDeviceId: string | null
  readonly revokedAtMs: number | null
  readonly kemPublicKeyB64: string
  readonly sigPublicKeyB64: string
}

export async function takeSnapshot(account: E2eeAccountState): Promise<E2eeSecuritySnapshot> {
  const { manager, identity, pending, transportMode } = account
  const { rpc, accountId } = manager
  // Settled separately, so that a failed device list doesn't cost the epochs, or the other way
  // round.
  const [epochs, listed] = await Promise.allSettled([
    rpc.getEpochChain(),
    rpc.listE2eeDevices({ includeRevoked: true }),
  ])
  const chain = epochs.status === 'fulfilled' ? epochs.value : []
  // When both requests fail, the epoch chain's reason is the one reported, because it comes first.
  const failed = [epochs, listed].find((result) => result.status === 'rejected')
  // Takes the last entry, so it counts on the chain being in ascending order.
  const latestRemoteEpoch = chain.at(-1)?.epoch ?? 0
  const isUnlocked = manager.isUnlocked()
  const rowOf = (device: E2eeDeviceRecord): E2eeDeviceRow => ({
    deviceId: device.deviceId,
    name: device.name,
    platform: device.platform,
    status: device.status,
    isCurrentDevice: device.deviceId === manager.deviceId,
    sasCode: sasCodeOf(device, accountId),
    activeEpoch: device.status === 'active' && latestRemoteEpoch > 0 ? latestRemoteEpoch : null,
    approvedByDeviceId: device.approvedByDeviceId ?? null,
    revokedAtMs: device.revokedAtMs ?? null,
    kemPublicKeyB64: device.kemPublicKeyB64,
    sigPublicKeyB64: device.sigPublicKeyB64,
  })
  const rows = listed.status === 'fulfilled' ? listed.value.map(rowOf) : []
  return {
    accountId,
    transportMode,
    latestRemoteEpoch,
    remoteEpochCount: chain.length,
    isUnlocked,
    currentDeviceId: manager.deviceId,
    currentDeviceName: identity.deviceName,
    currentPlatform: identity.platform,
    currentDeviceSasCode: manager.getSasCode(),
    hasPasskeySupport: isPasskeyPrfAvailable(),
    passkeyCredentialId: identity.passkeyCredentialId ?? null,
    unlockedEpoch: manager.getCurrentEpoch(),
    isRevoked: manager.isRevoked(),
    e2eeEnabled: isUnlocked || latestRemoteEpoch > 0,
    pendingSasCode: pending?.sasCode ?? null,
    pendingQrString: pending?.qrString ?? null,
    devices: rows.sort((a, b) => placeOf(a) - placeOf(b)),
    registryError: failed?.status === 'rejected' ? extractErrorText(messageOf(failed.reason)) : null,
  }
}

/**
 * This device gets 0, pending 1, active 2 and revoked 3. Devices with the same place keep the
 * registry's order, since the sort is stable.
 */
const placeOf = ({ isCurrentDevice, status }: E2eeDeviceRow) =>
  isCurrentDevice ? 0 : ['pending', 'active', 'revoked'].indexOf(status) + 1

export function sasCodeOf({ kemPublicKeyB64, sigPublicKeyB64 }: E2eeDeviceRecord, accountId: string): string {
  try {
    return computeSasCode(base64Decode(kemPublicKeyB64), base64Decode(sigPublicKeyB64), accountId)
  } catch {
    // Unreadable keys give this fixed text, so one bad record can't make the whole snapshot fail.
    return '000-000'
  }
}
