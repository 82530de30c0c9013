/*
 * Lays a publish report out as a card: a heading with the verdict, repository and size, then one
 * list of named facts. Everything comes from the report passed in; nothing is checked again or
 * kept here.
 */
import type { SwarmPublishReport } from '#shared/contracts/driftmark.ts'
import { formatBytes } from '../../base/format.ts'
import { StatusRing } from '../../ui/primitives/status-ring.tsx'
import { lastPart } from './sheet.tsx'

/** What would be published, and whether the files are sound. */
export const PublishPreview = ({ report }: { report: SwarmPublishReport }) => {
  const { btih, btmh, files, license, pieceLength, repo, totalBytes } = report
  // One file with a failed proof turns the whole card to 'Failed'; its own row below says which
  // one.
  const isSound = files.every(({ merkleProofVerified }) => merkleProofVerified)
  // Files in different folders may share a last part, so each keeps its full path as key and
  // tooltip; other facts use their name.
  const facts: ReadonlyArray<{ name: string; value: string; path?: string }> = [
    { name: 'btmh', value: btmh },
    ...(btih ? [{ name: 'btih', value: btih }] : []),
    { name: 'Pieces', value: formatBytes(pieceLength) },
    { name: 'License', value: license ?? 'auto' },
    ...files.map(({ path, merkleProofVerified, sha256 }) => ({
      name: lastPart(path),
      path,
      value: merkleProofVerified ? `SHA-256 ${sha256}` : 'Its checksums are wrong.',
    })),
  ]
  return (
    <section class="vx-swarm-preview" data-testid="swarm-publish-preview-card">
      <h3>
        <StatusRing state="semantic" tone={isSound ? 'ok' : 'alert'} label={isSound ? 'Ready' : 'Failed'} />
        {repo}
        <small>{formatBytes(totalBytes)}</small>
      </h3>
      <dl>
        {facts.map(({ name, path = name, value }) => (
          <div key={path}>
            <dt title={path}>{name}</dt>
            <dd title={value}>{value}</dd>
          </div>
        ))}
      </dl>
    </section>
  )
}
