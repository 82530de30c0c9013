import { homedir } from 'node:os'
import { ErgoLocalSupervisor } from '../../local-servers/ergo/supervisor.ts'
import {
  createLocalSidecarExclusivity,
  createStopOtherServers,
  type LocalServerFacade,
  type ServerOnDemand,
} from '../../local-servers/exclusivity.ts'
import { Qwen4LocalSupervisor } from '../../local-servers/qwen4/supervisor.ts'
import type { SearchPlaces } from '../../local-servers/search-places.ts'
import { qwen4Variants } from '../../models/catalogue/qwen4-variants.ts'
import type { DesktopLogger } from '../base/logger.ts'
import type { DesktopStore } from '../base/settings/desktop-store.ts'
import { desktopShell } from '../base/shell.ts'

/** The servers of the models on this computer. None runs before somebody asks for its address. */
export interface LocalServers {
  /** Of the model that Agent Tavik works with. */
  readonly qwen4: Qwen4LocalSupervisor
  /** By which everyone gets their addresses. */
  readonly facade: LocalServerFacade
  readonly places: SearchPlaces
  dispose(): Promise<void>
}

export function createLocalServers(places: SearchPlaces, store: DesktopStore, logger: DesktopLogger): LocalServers {
  const ergo = new ErgoLocalSupervisor({ places, logger })
  const qwen4 = new Qwen4LocalSupervisor({
    places,
    getPrefs: () => store.getPrefs(),
    variants: qwen4Variants,
    getHardwareVerdict: () => null,
    logger,
  })
  const stops = { zuzurav: async () => {}, ergo: () => ergo.stop(), qwen4: () => qwen4.stop() }
  return {
    qwen4,
    places,
    facade: createLocalSidecarExclusivity({ zuzurav, ergo, qwen4, stopOthers: createStopOtherServers(stops) }),
    async dispose() {
      await Promise.allSettled([ergo.stop(), qwen4.stop()])
    },
  }
}

/** It can't be had yet. */
const zuzurav: ServerOnDemand = {
  ensureServerBaseUrl: () => Promise.reject(notInstalled()),
  restartServerBaseUrl: () => Promise.reject(notInstalled()),
}
const notInstalled = () => new Error('Zuzurav 2 Mini is not installed on this computer.')

/** Where this computer may have their programs and models. */
export function searchPlaces(): SearchPlaces {
  const { appPath, isPackaged, resourcesPath } = desktopShell.app
  return {
    platform: process.platform,
    arch: process.arch,
    env: process.env,
    homeDir: homedir(),
    resourcesPath,
    ...(!isPackaged && { repoRoot: appPath }),
  }
}
