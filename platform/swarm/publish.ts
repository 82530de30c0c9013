/*
 * Prepares a torrent from local files and reports what publishing it would involve. The files are
 * first measured together, since all share one piece length, and then hashed one by one. From the
 * hashes come the torrent file, written to the folder, and for each file a proof that its first
 * block leads to its root. The proof reads the file again, so a file changed in between would show
 * up as not verified.
 */
import { createHash } from 'node:crypto'
import { mkdir, open, writeFile } from 'node:fs/promises'
import { basename, join, resolve } from 'node:path'
import type { CommandLine } from './command-line.ts'
import { type FileHashes, hashFile, readFully } from './file-hashes.ts'
import { makeInfo, makeTorrentFile, pieceLengthFor } from './file-torrent.ts'
import { BLOCK_BYTES, blockHashes, HASH_BYTES, pieceHeight, sha256, treeLayers, zeroHash } from './merkle.ts'
import type { PublishPreview } from './records.ts'

/** Makes the torrent that would be published, in this folder, and proves that the files lead to it. Nothing leaves here. */
export async function previewPublishing({ rest, flags }: CommandLine, folder: string): Promise<PublishPreview> {
  const { repo, quant, revision, license } = flags
  if (!repo) throw new Error('--repo is missing.')
  if (rest.length === 0) throw new Error('No file was given to publish.')
  // Files are known by their bare names in the torrent. Equal names fall together in the map,
  // which is how the next check notices them.
  const paths = new Map(rest.map((path) => [basename(path), resolve(path)]))
  if (paths.size < rest.length) throw new Error('Two of the files have the same name.')

  const pieceLength = await commonPieceLength([...paths.values()])
  const files: { path: string; hashes: FileHashes; digest: string }[] = []
  for (const path of paths.values()) {
    const digest = createHash('sha256')
    // The plain digest of the file is fed from the same pass that makes the tree hashes.
    const hashes = await hashFile(path, { pieceLength, onBytes: (bytes) => digest.update(bytes) })
    if (hashes.bytes === 0) throw new Error(`${path} is empty.`)
    files.push({ path, hashes, digest: digest.digest('hex') })
  }
  // A single file gives the torrent its own name, several take the last part of `repo`.
  const [only] = files.length === 1 ? paths.keys() : []
  const name = only ?? basename(repo)
  const tree = Object.fromEntries(files.map(({ path, hashes }) => [basename(path), hashes]))
  const { raw, btmh } = makeInfo(name, tree, pieceLength)
  const torrent = makeTorrentFile(raw, Object.values(tree))
  const torrentPath = join(folder, `${name}.torrent`)
  // The mode counts only for folders made now; one that exists keeps its own.
  await mkdir(folder, { recursive: true, mode: 0o700 })
  await writeFile(torrentPath, torrent)

  return {
    ok: true,
    dryRun: true,
    submitted: false,
    listingStatus: 'dry_run',
    repo,
    quant,
    revision,
    license,
    torrentPath,
    torrentBytes: torrent.length,
    totalBytes: files.reduce((sum, { hashes }) => sum + hashes.bytes, 0),
    pieceLength,
    btih: '',
    btmh,
    files: await Promise.all(
      files.map(async ({ path, hashes, digest }) => ({
        path,
        bytes: hashes.bytes,
        sha256: digest,
        piecesRoot: hashes.piecesRoot.toString('hex'),
        ...(await proveFirstBlock(path, hashes)),
      })),
    ),
  }
}

async function commonPieceLength(paths: readonly string[]): Promise<number> {
  let bytes = 0
  for (const path of paths) {
    const file = await open(path)
    bytes += (await file.stat()).size
    await file.close()
  }
  return pieceLengthFor(bytes)
}

/** The way from the first block up to the root of the file, as a service would ask for it. */
async function proveFirstBlock(path: string, { bytes, pieceLength, piecesRoot, pieceHashes }: FileHashes) {
  const piece = Buffer.alloc(Math.min(bytes, pieceLength))
  const file = await open(path)
  await readFully(file, piece, 0).finally(() => file.close())
  // In a file of several pieces the first piece has to be a full subtree, 4 blocks wide for pieces
  // of 65,536 bytes. A smaller file has a tree only as wide as its blocks need.
  const width = bytes > pieceLength ? pieceLength / BLOCK_BYTES : 1
  const blocks = treeLayers(blockHashes(piece), zeroHash(0), width)
  const above = treeLayers(pieceHashes, zeroHash(pieceHeight(pieceLength)))
  // The first block is leftmost on every layer, so its neighbour is always the second hash, and
  // below it is always joined from the right. With six pieces of four blocks, two neighbours come
  // from within the piece and three from above, as six pieces are filled up to eight: a depth of
  // 5.
  const siblings = [...blocks.slice(0, -1), ...above.slice(0, -1)].map((layer) =>
    layer.subarray(HASH_BYTES, 2 * HASH_BYTES),
  )
  const leaf = sha256(piece.subarray(0, BLOCK_BYTES))
  const root = siblings.reduce((node, sibling) => sha256(Buffer.concat([node, sibling])), leaf)
  return {
    leaf0Sha256: leaf.toString('hex'),
    merkleProofDepth: siblings.length,
    merkleProofVerified: root.equals(piecesRoot),
  }
}
