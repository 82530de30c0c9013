import type { StatusRingProps } from '../../ui/primitives/status-ring.tsx'

/** How things stand in the wallet, as rings beside them. */
export const rings = {
  idle: {},
  working: { state: 'working' },
  active: { state: 'active', activeForm: 'ring' },
  ok: { state: 'semantic', tone: 'ok' },
  warn: { state: 'semantic', tone: 'warn' },
  alert: { state: 'semantic', tone: 'alert' },
} as const satisfies Readonly<Record<string, StatusRingProps>>
