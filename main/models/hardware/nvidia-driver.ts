export interface DriverFloor {
  readonly ok: boolean
  readonly minDriverMajor: number
  /** Null when the driver doesn't tell its version. */
  readonly detectedMajor: number | null
  readonly diagnosticCode: DriverDiagnostic | null
}

export type DriverDiagnostic = 'driver_too_old' | 'windows_driver_update_required'

/** From this compute capability on a card is a Blackwell, which older drivers don't know. */
const blackwell = 12

/** Whether the engine can work with the driver. One that doesn't tell its version is given a try. */
export function checkNvidiaDriverFloor(driver: {
  readonly driverVersion: string | null | undefined
  /** Compute capability. */
  readonly smMajor: number
  readonly platform: string
}): DriverFloor {
  const minDriverMajor = driver.smMajor >= blackwell ? 570 : 535
  const detectedMajor = Number.parseInt(driver.driverVersion ?? '', 10) || null
  const ok = detectedMajor === null || detectedMajor >= minDriverMajor
  return { ok, minDriverMajor, detectedMajor, diagnosticCode: ok ? null : outdatedDriver(driver.platform) }
}

export const outdatedDriver = (platform: string): DriverDiagnostic =>
  platform === 'win32' ? 'windows_driver_update_required' : 'driver_too_old'
