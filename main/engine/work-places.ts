import type { ContainerBinding as WorkContainer } from '../harness/host.ts'

/** Where the tools of a conversation can run when that isn't simply this computer. */

export interface ContainerBinding extends WorkContainer {
  readonly taskSlug: string
}

/** Another computer. */
export interface RemoteExecutionBinding {
  readonly hostId: string
  readonly hostLabel: string
  readonly cwd: string
  readonly bundle: { readonly client: { readonly stepZeroProbe: (folder: string) => Promise<unknown> } }
}
