/*
 * Turns the present state of a connected peer into a plain record for the output.
 */
import type { PeerRecord } from '../records.ts'
import type { Peer } from './peer.ts'

export function peerRecord(peer: Peer, edition: 'v1' | 'v2' | 'hybrid', torrentId?: string): PeerRecord {
  const { wire, endpoint, isLan, client } = peer
  // A hybrid torrent is reported as v2. The depth adds both directions: 3 requests to the peer and
  // 2 from it make 5.
  return {
    id: endpoint,
    torrentId,
    endpoint,
    isLan,
    client,
    protocol: edition === 'v1' ? 'BEP 3 v1' : 'BEP 52 v2',
    amChoking: wire.amChoking,
    amInterested: wire.amInterested,
    peerChoking: wire.peerChoking,
    peerInterested: wire.peerInterested,
    pipelineDepth: wire.requests.length + wire.peerRequests.length,
    downloadBytesPerSec: Math.round(wire.downloadSpeed()),
    uploadBytesPerSec: Math.round(wire.uploadSpeed()),
    downloadedBytes: wire.downloaded,
    uploadedBytes: wire.uploaded,
  }
}
