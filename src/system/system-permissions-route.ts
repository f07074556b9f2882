import type { IncomingMessage, ServerResponse } from 'node:http'
import { answerPrivateRequest } from '../common/private-route.ts'
import { hasExactKeys } from '../common/records.ts'
import {
  isSystemPermission,
  type SystemPermission,
  type SystemPermissionsAnswer,
} from './system-permissions-contract.ts'

/** Who asks the operating system. */
interface SystemPermissions {
  read(): SystemPermissionsAnswer | Promise<SystemPermissionsAnswer>
  request(id: SystemPermission): Promise<unknown>
  openSettings(id: SystemPermission): Promise<void>
}

const FAILURE = {
  status: 500,
  message: 'Unable to manage permission. Check system settings. / 请检查系统权限设置。',
}

/** The settings page reads the permissions of the system, asks for one, or opens the system's own page of it. */
export async function handleSystemPermissions(
  request: IncomingMessage,
  response: ServerResponse,
  expectedOrigin: string,
  permissions: SystemPermissions,
): Promise<void> {
  const read = async () => ({ value: await permissions.read() })
  await answerPrivateRequest(request, response, expectedOrigin, {
    GET: { run: read, failure: FAILURE },
    POST: {
      body: { maxBytes: 1024, parse: parseAction, invalid: 'invalid permission action' },
      run: async ({ id, action }: PermissionAction) => {
        await (action === 'request' ? permissions.request(id) : permissions.openSettings(id))
        // The answer to the request is older than what the user may have done since.
        return read()
      },
      failure: FAILURE,
    },
  })
}

interface PermissionAction {
  id: SystemPermission
  action: 'request' | 'open-settings'
}

function parseAction(value: unknown): PermissionAction | undefined {
  if (!hasExactKeys(value, ['id', 'action'])) return undefined
  const { id, action } = value
  return isSystemPermission(id) && (action === 'request' || action === 'open-settings') ? { id, action } : undefined
}
