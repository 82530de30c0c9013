import path from 'node:path'

export type Environment = Readonly<Record<string, string | undefined>>

/** Where the services of the appliance are, if not where its system has them. */
export interface VantrelOsPaths {
  readonly etcDir?: string
  readonly signerSocketPath?: string
  readonly compositorSocketPath?: string
  readonly vmmBinaryPath?: string
  readonly updateBinaryPath?: string
  /** In place of the folders of the environment. */
  readonly binarySearchDirs?: readonly string[]
}

export function signerSocketPath(env: Environment, given?: string): string {
  return given?.trim() || env.VX_SIGNER_SOCKET?.trim() || '/run/vantrel-os/signer.sock'
}

/** Null when nobody is signed in on a screen. */
export function compositorSocketPath(env: Environment, given?: string): string | null {
  const { VX_DESK_SOCKET, XDG_RUNTIME_DIR } = env
  const named = given?.trim() || VX_DESK_SOCKET?.trim()
  if (named) return named
  return XDG_RUNTIME_DIR?.trim() ? path.join(XDG_RUNTIME_DIR.trim(), 'vx-desk-control.sock') : null
}
