/** A model server fills the memory that another one needs, so at most one of the three runs. */
export type LocalServer = 'zuzurav' | 'ergo' | 'qwen4'

export type StopOtherServers = (keep: LocalServer) => Promise<void>

/**
 * To be called before every start. A server that won't stop keeps none from starting. Fails when another one was asked for
 * meanwhile: both would start.
 */
export function createStopOtherServers(stops: Readonly<Record<LocalServer, () => Promise<unknown>>>): StopOtherServers {
  const servers = Object.keys(stops) as LocalServer[]
  let wanted: LocalServer | undefined
  return async (keep) => {
    wanted = keep
    const others = servers.filter((server) => server !== keep)
    await Promise.allSettled(others.map(async (server) => stops[server]()))
    if (wanted !== keep) throw new Error('Another local model was asked for meanwhile, and only one runs at a time.')
  }
}

/** How a server is reached that is started on demand. Both give its address, which ends in `/v1`. */
export interface ServerOnDemand {
  ensureServerBaseUrl(): Promise<string>
  restartServerBaseUrl(): Promise<string>
}

/** By which everyone who sends requests to a local model gets its server's address. */
export interface LocalServerFacade {
  /** Zuzurav's. */
  ensureServerBaseUrl(): Promise<string>
  restartServer(): Promise<string>
  ensureErgoLocalServerBaseUrl(): Promise<string>
  restartErgoLocalServer(): Promise<string>
  /** With a session it is for that session's turn, which runs here; without one it's a prewarm. */
  ensureQwen4ServerBaseUrl(sessionId?: string): Promise<string>
  restartQwen4Server(sessionId?: string): Promise<string>
  stopNonZuzuravSidecars(): Promise<void>
}

export interface ExclusiveServers {
  readonly zuzurav: ServerOnDemand
  readonly ergo: ServerOnDemand
  readonly qwen4: ServerOnDemand & { ensureServerBaseUrl(use: { readonly isForTurn: boolean }): Promise<string> }
  readonly stopOthers: StopOtherServers
  /** Requests to the Qwen4 model go to another computer now. */
  readonly isRemoteQwen4Active?: () => boolean
}

export function createLocalSidecarExclusivity(servers: ExclusiveServers): LocalServerFacade {
  const { zuzurav, ergo, qwen4, stopOthers, isRemoteQwen4Active } = servers
  const refuseIfRemote = (operation: string) => {
    if (!isRemoteQwen4Active?.()) return
    throw new Error(`Local Qwen4 ${operation} bypassed while remote Tailscale inference host is active.`)
  }
  return {
    async ensureServerBaseUrl() {
      await stopOthers('zuzurav')
      return zuzurav.ensureServerBaseUrl()
    },
    async restartServer() {
      await stopOthers('zuzurav')
      return zuzurav.restartServerBaseUrl()
    },
    async ensureErgoLocalServerBaseUrl() {
      await stopOthers('ergo')
      return ergo.ensureServerBaseUrl()
    },
    async restartErgoLocalServer() {
      await stopOthers('ergo')
      return ergo.restartServerBaseUrl()
    },
    async ensureQwen4ServerBaseUrl(sessionId) {
      if (!sessionId) refuseIfRemote('sidecar')
      await stopOthers('qwen4')
      return qwen4.ensureServerBaseUrl({ isForTurn: Boolean(sessionId) })
    },
    async restartQwen4Server(sessionId) {
      if (!sessionId) refuseIfRemote('restart')
      await stopOthers('qwen4')
      return qwen4.restartServerBaseUrl()
    },
    stopNonZuzuravSidecars: () => stopOthers('zuzurav'),
  }
}
