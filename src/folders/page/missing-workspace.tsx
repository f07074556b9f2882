import type { SessionState } from '@kestrove-ai/kvr-api-remotes/client'
import type { HooksOf, PageContext, SlotProps } from '@kestrove-ai/kvr-client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import type { Chat } from '@kestrove-ai/kvr-client-ui-conversation/client'
import { Button, installStyles } from '@kestrove-ai/kvr-client-ui-primitives'
import type {} from '@kestrove-ai/kvr-client-ui-workspace/client'
import { type ReactNode, useEffect, useState } from 'react'
import { showConversation } from '../../../client-packages/workspace/model/show-conversation.ts'
import type { DesktopClientEnvironment } from '../../common/environment-contract.ts'
import { requestDesktopDirectory, requestDesktopDirectoryValidation } from './directory-picker.ts'
import css from './missing-workspace.css?inline'
import { useWorkspaceDirectory } from './workspace-availability.ts'

/** Beside the text field of a conversation whose folder is gone: the way to another folder. */
export function applyMissingWorkspaceRecovery(ctx: PageContext, environment: DesktopClientEnvironment): void {
  ctx.effect(() => installStyles('kvr-plugin-desktop', 'missing-workspace', css), 'desktop: missing workspace styles')
  ctx.inject(['uiConversation', 'uiWorkspace'], (scope) => {
    const { slots, sessions, uiConversation } = scope
    const recover = (workspaceId?: string) => recoverWorkspace(scope, environment, workspaceId)
    const inject = (recoverySessionId = '') => {
      const session = sessions.binding(recoverySessionId)?.session
      const conversation = uiConversation.binding(recoverySessionId)
      if (!session || !conversation) throw new Error('Workspace recovery requires an open session')
      return {
        recoverySessionId,
        recover,
        hooks: { recoveryChat: conversation.chat, recoverySession: session },
      }
    }
    const options = { name: 'conversation.input.dock', id: 'desktop-missing-workspace', order: -100, inject }
    scope.effect(
      () => slots.inject(options.name, () => slots.register(options, WorkspaceRecovery)),
      'desktop: missing workspace recovery',
    )
  })
}

/**
 * Goes on in the workspace, or in one of a folder that the user chooses in the system's dialog. Where the system has
 * none, it answers so.
 */
type Recover = (workspaceId?: string) => Promise<'no-dialog' | undefined>

type RecoveryProps = {
  recoverySessionId: string
  recover: Recover
} & Pick<SlotProps, 't' | 'renderFactorySlot'> &
  HooksOf<{ recoveryChat: ExternalStore<Chat>; recoverySession: ExternalStore<SessionState> }>

export function WorkspaceRecovery({ recoverySessionId, useRecoveryChat, useRecoverySession, ...props }: RecoveryProps) {
  const { t, recover, renderFactorySlot } = props
  const folder = useWorkspaceDirectory(recoverySessionId)
  const reported = useRecoveryChat(latestMissingWorkspace)
  const isRunning = useRecoverySession(({ running }) => running)
  useEffect(() => {
    // Else the notice would only come with the next regular look.
    if (reported) void globalThis.__KVR_DESKTOP_WORKSPACE_AVAILABILITY__?.refresh()
  }, [reported])
  // The desktop's look at the folder is newer than the last turn.
  const path = folder ? folder.reason && folder.path : reported
  if (!path || isRunning) return null
  return (
    <MissingWorkspaceNotice
      key={path}
      t={t}
      path={path}
      reason={folder?.reason}
      recover={recover}
      renderPicker={(owner) => renderFactorySlot('workspace.picker', { ...owner })}
    />
  )
}

interface NoticeProps {
  t: SlotProps['t']
  path: string
  reason?: string
  recover: Recover
  /** The page's own way to a new workspace. */
  renderPicker: (owner: PickerOwner) => ReactNode
}

interface PickerOwner {
  open: boolean
  addOnly: boolean
  onPick: (workspaceId: string) => void
  onClose: () => void
}

export function MissingWorkspaceNotice({
  t,
  path,
  reason = '工作目录不存在，任务尚未开始',
  recover,
  renderPicker,
}: NoticeProps) {
  const [isPicking, setPicking] = useState(false)
  const [busy, setBusy] = useState(false)
  const [failure, setFailure] = useState<string>()
  const start = async (workspaceId?: string) => {
    setBusy(true)
    setFailure(undefined)
    try {
      if ((await recover(workspaceId)) === 'no-dialog') setPicking(true)
    } catch (error) {
      setFailure(error instanceof Error ? error.message : '无法打开所选目录，请重试。')
    }
    setBusy(false)
  }
  return (
    <div role="status" lang="zh-CN" className="kvrDesktopMissingWorkspace">
      <strong>{reason}</strong>
      <code>{path}</code>
      <p>文件夹可能已移动、改名或删除。重新选择目录后将打开新会话，请重新发送任务；原会话记录保留。</p>
      <Button busy={busy} onClick={() => start()}>
        {busy ? '正在打开目录…' : '重新选择目录'}
      </Button>
      {failure !== undefined && (
        <p role="alert" className="kvrDesktopMissingWorkspaceFailure">
          {t(failure)}
        </p>
      )}
      {renderPicker({
        open: isPicking,
        addOnly: true,
        onPick: (workspaceId) => void start(workspaceId),
        onClose: () => setPicking(false),
      })}
    </div>
  )
}

/** The folder that the last turn did not find. Earlier ones say nothing of now. */
export function latestMissingWorkspace({ order, turns }: Chat): string | undefined {
  const failure = turns[order.at(-1) ?? '']?.nodes.find((node) => node.kind === 'turn-error')
  return failure && missingWorkspacePath(failure.message)
}

const DIAGNOSTIC = 'working-directory: directory does not exist: '

/** What the host says when it finds no folder to work in ends with the path, as JSON. */
export function missingWorkspacePath(message: string): string | undefined {
  if (!message.startsWith(DIAGNOSTIC)) return undefined
  try {
    const path: unknown = JSON.parse(message.slice(DIAGNOSTIC.length))
    return typeof path === 'string' && path ? path : undefined
  } catch {
    return undefined
  }
}

async function recoverWorkspace(
  ctx: PageContext,
  { platform }: DesktopClientEnvironment,
  chosen?: string,
): ReturnType<Recover> {
  const { workspaces, sessions, uiWorkspace } = ctx
  let workspaceId = chosen
  if (workspaceId === undefined) {
    const path = await (platform === 'linux' ? pickOnLinux(ctx) : requestDesktopDirectory())
    if (path === undefined) return 'no-dialog'
    if (path === null) return undefined
    // On Linux every folder may be a workspace.
    if (platform !== 'linux' && !(await requestDesktopDirectoryValidation(path)))
      throw new Error('所选目录不可用，请重新选择。')
    workspaceId = (await workspaces.create({ path })).workspaceId
  }
  await globalThis.__KVR_DESKTOP_WORKSPACE_AVAILABILITY__?.ensure(workspaceId)
  const sessionId = await sessions.create({ workspaceId })
  showConversation(() => uiWorkspace.openSession(sessionId))
  return undefined
}

/** The desktop has no dialog of its own there, and the host finds one on some systems only. */
async function pickOnLinux({ uiWorkspace }: PageContext): Promise<string | null | undefined> {
  try {
    return await uiWorkspace.pickDirectory()
  } catch (error) {
    console.warn('desktop: missing workspace recovery:', error)
    return undefined
  }
}
