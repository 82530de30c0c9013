/*
 * Lays out the small status marks for comparison by eye: rings in their states, the loading ring,
 * badges and key caps. The rings come from the `states` table, which `view` turns into one
 * specimen per entry; the rest is written out in place. Nothing here holds state.
 */
import { Badge } from '../../ui/primitives/badge.tsx'
import { Kbd } from '../../ui/primitives/kbd.tsx'
import { LoadingRing, StatusRing, type StatusRingProps } from '../../ui/primitives/status-ring.tsx'
import { type GallerySection, Specimen } from '../section.tsx'

/**
 * The key is both the caption and the list key. Entries appear in the order written, as long as no
 * name looks like a whole number. `idle` passes nothing and so shows the ring's defaults.
 */
const states: Readonly<Record<string, StatusRingProps>> = {
  idle: {},
  done: { settled: true },
  working: { state: 'working' },
  current: { state: 'active' },
  'current, ring': { state: 'active', activeForm: 'ring' },
  ok: { state: 'semantic' },
  alert: { state: 'semantic', tone: 'alert' },
  info: { state: 'semantic', tone: 'info' },
  warn: { state: 'semantic', tone: 'warn' },
  'one phase': { state: 'phase', phases: 1 },
  'two phases': { state: 'phase', phases: 2 },
  'three phases': { state: 'phase', phases: 3 },
  mark: { state: 'mark' },
  person: { state: 'person' },
}

export const section: GallerySection = {
  title: 'Status',
  // `size` follows the spread, so 10, 12 and 14 win over a size given in `states`.
  view: () => (
    <>
      {Object.entries(states).map(([name, ring]) => (
        <Specimen key={name} name={name}>
          {[10, 12, 14].map((size) => (
            <StatusRing key={size} {...ring} size={size} />
          ))}
        </Specimen>
      ))}
      <Specimen name="Loading">
        <LoadingRing />
      </Specimen>
      <Specimen name="Badges">
        {(['secondary', 'success', 'info', 'warning', 'danger'] as const).map((color) => (
          <Badge key={color} color={color}>
            {color}
          </Badge>
        ))}
        <Badge pill>12</Badge>
        <Badge size="md">medium</Badge>
        <Badge size="lg" color="success">
          large
        </Badge>
      </Specimen>
      <Specimen name="Keys">
        <span>
          <Kbd>Ctrl</Kbd> <Kbd>K</Kbd>
        </span>
        <Kbd>↵</Kbd>
        <Kbd>Esc</Kbd>
      </Specimen>
    </>
  ),
}
