/*
 * Computes the names by which an adapter's bytes can be found in the swarm, by writing the
 * torrent's info dictionary by hand and hashing it.
 */
import { hash } from 'node:crypto'
import { BLOCK_BYTES, blockHashes, treeRoot } from '#platform/swarm/merkle.ts'

/** By what an adapter's file is known in the swarm. */
export interface AdapterLocators {
  readonly fileName: string
  readonly byteLength: number
  readonly adapterSha256: string
  readonly bep52PiecesRoot: string
  readonly bep52InfohashV2: string
  /** Only our own programs know it by this one. */
  readonly btihCompatV1: string
  readonly magnetUri: string
}

export function buildAdapterBep52Magnet(path: string, bytes: Uint8Array): AdapterLocators {
  const fileName = path.trim().split('/').at(-1) || 'adapter_model.safetensors'
  const root = treeRoot(blockHashes(bytes))
  // Bencode counts bytes, not characters, which differ for names outside ASCII.
  const name = Buffer.from(`${Buffer.byteLength(fileName)}:${fileName}`)
  // Keys must stand in sorted order and the root goes in as 32 raw bytes; one changed byte gives
  // another infohash.
  const info = Buffer.concat([
    ...[Buffer.from('d9:file treed'), name, Buffer.from(`d0:d6:lengthi${bytes.length}e11:pieces root32:`), root],
    ...[Buffer.from('eee12:meta versioni2e4:name'), name, Buffer.from(`12:piece lengthi${BLOCK_BYTES}ee`)],
  ])
  const infohash = hash('sha256', info)
  // Cut to 40 hex digits, the length of a SHA-1 infohash, so it fits the btih field.
  const compat = hash('sha256', Buffer.concat([Buffer.from('btih-v1:'), info])).slice(0, 40)
  return {
    fileName,
    byteLength: bytes.length,
    adapterSha256: hash('sha256', bytes),
    bep52PiecesRoot: root.toString('hex'),
    bep52InfohashV2: infohash,
    btihCompatV1: compat,
    magnetUri: `magnet:?xt=urn:btmh:1220${infohash}&xt=urn:btih:${compat}&dn=${encodeURIComponent(fileName)}`,
  }
}
