import { decryptTunnelFrame, encryptTunnelFrame, type TunnelFrame, type TunnelPath } from './frames.ts'
import { deriveRekeyKeys, type SessionKeys, wipe } from './session-keys.ts'

const lastEpoch = 0xffff_ffff

/**
 * The keys of a tunnel, which both ends replace from time to time, and the numbers of its frames.
 *
 * Frames of two paths overtake each other. So after a change the key before it still opens what comes on the other path,
 * until something under the new one has come there.
 */
export class KeyRing {
  #keys: SessionKeys
  #epoch = 0
  readonly #sessionId: string
  /** Sent to the host and not yet answered. Frames already leave under the new key. */
  #proposal: { readonly epoch: number; readonly receive: Buffer } | undefined
  readonly #before: { [path in TunnelPath]?: Buffer } = {}
  readonly #sent = { relay: 0n, direct: 0n }
  readonly #received = { relay: 0n, direct: 0n }

  constructor(keys: SessionKeys, sessionId: string) {
    this.#keys = keys
    this.#sessionId = sessionId
  }

  get keys(): SessionKeys {
    return this.#keys
  }

  /** The host may not have the keys yet under which frames leave. */
  get isChanging(): boolean {
    return this.#proposal !== undefined
  }

  get canRekey(): boolean {
    return !this.isChanging && this.#epoch < lastEpoch
  }

  /** Something under the key before may still come there, which a further change would make unreadable. */
  expectsLate(path: TunnelPath): boolean {
    return this.#before[path] !== undefined
  }

  lastReceived(path: TunnelPath): bigint {
    return this.#received[path]
  }

  seal(path: TunnelPath, frame: TunnelFrame): Buffer {
    return encryptTunnelFrame(this.#keys.send, path, ++this.#sent[path], frame)
  }

  /** A frame counts as received when it opens. */
  open(path: TunnelPath, number: bigint, wire: Buffer): Buffer | undefined {
    const current = [this.#keys.receive, this.#proposal?.receive].filter((key) => key !== undefined)
    for (const key of current) {
      const opened = decryptTunnelFrame(key, path, wire)
      if (!opened) continue
      this.#forgetBefore(path)
      this.#received[path] = number
      return opened
    }
    const before = this.#before[path]
    const late = before && decryptTunnelFrame(before, path, wire)
    if (late) this.#received[path] = number
    return late
  }

  /** Changes to the next keys. `tell` sends the host their epoch, as the last frame under the old one. */
  propose(tell: (epoch: number) => void): void {
    const epoch = this.#epoch + 1
    const next = deriveRekeyKeys(this.#keys, this.#sessionId, epoch)
    tell(epoch)
    wipe(this.#keys.send)
    this.#keys = { send: next.send, receive: this.#keys.receive }
    this.#proposal = { epoch, receive: next.receive }
  }

  /** The host has taken the proposal over, or has made the same one itself. False when it means another. */
  settle(epoch: number, path: TunnelPath): boolean {
    if (this.#proposal?.epoch !== epoch) return false
    this.#turnTo({ send: this.#keys.send, receive: this.#proposal.receive }, path)
    this.#proposal = undefined
    return true
  }

  /** The host changes to the next keys. `tell` answers it, as the last frame under the old one. False when it means others. */
  follow(epoch: number, path: TunnelPath, tell: () => void): boolean {
    if (this.#proposal) return this.settle(epoch, path)
    if (epoch !== this.#epoch + 1) return false
    const next = deriveRekeyKeys(this.#keys, this.#sessionId, epoch)
    tell()
    wipe(this.#keys.send)
    this.#turnTo(next, path)
    return true
  }

  wipe(): void {
    const { receive, send } = this.#keys
    wipe(send, receive)
    if (this.#proposal) wipe(this.#proposal.receive)
    this.#forgetBefore('relay')
    this.#forgetBefore('direct')
  }

  /** `path` is where the host has told of the change: nothing under the old key follows there. */
  #turnTo(next: SessionKeys, path: TunnelPath): void {
    const other = path === 'relay' ? 'direct' : 'relay'
    this.#forgetBefore(path)
    this.#forgetBefore(other)
    this.#before[other] = this.#keys.receive
    this.#keys = next
    this.#epoch++
  }

  #forgetBefore(path: TunnelPath): void {
    const key = this.#before[path]
    if (key) wipe(key)
    delete this.#before[path]
  }
}
