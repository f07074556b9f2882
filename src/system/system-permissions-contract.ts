export const SYSTEM_PERMISSIONS_PATH = '/api/desktop/system-permissions'

/** Every answer lists them in this order. */
export const PERMISSION_IDS = ['microphone', 'accessibility', 'screen-recording', 'notifications'] as const

export type SystemPermission = (typeof PERMISSION_IDS)[number]

export interface SystemPermissionState {
  id: SystemPermission
  status: 'granted' | 'denied' | 'not-determined' | 'restricted' | 'unknown' | 'not-applicable'
  /** Whether the system can be asked to ask the user. */
  canRequest: boolean
  /** Whether the system has a settings page for it. */
  canOpenSettings: boolean
}

export interface SystemPermissionsAnswer {
  permissions: SystemPermissionState[]
}

export function isSystemPermission(value: unknown): value is SystemPermission {
  return PERMISSION_IDS.some((id) => id === value)
}
