/*
 * Puts four thin components in front of the views of `account-views.ts`, so that their code is
 * fetched when the first of them is mounted. A wrapper passes its props on through a function that
 * `Later` calls once the module is there; until then nothing is drawn. The wrappers share one
 * promise.
 */
import { type ComponentProps, type ReactNode, useEffect, useState } from 'react'

/**
 * Only a type, so it is erased and loads nothing early.
 */
type Views = typeof import('./account-views.ts')
type PropsOf<Name extends keyof Views> = ComponentProps<Views[Name]>

const RETRY_MS = 1000

/**
 * Never rejects, as `load` goes on until it succeeds; that is why it can be kept.
 */
let loading: Promise<Views> | undefined

export function DesktopAccountSettings(props: PropsOf<'DesktopAccountSettings'>) {
  return <Later>{(views) => <views.DesktopAccountSettings {...props} />}</Later>
}

export function DesktopRegistration(props: PropsOf<'DesktopRegistration'>) {
  return <Later>{(views) => <views.DesktopRegistration {...props} />}</Later>
}

export function TenantSelection(props: PropsOf<'TenantSelection'>) {
  return <Later>{(views) => <views.TenantSelection {...props} />}</Later>
}

export function DesktopWechatLogin(props: PropsOf<'DesktopWechatLogin'>) {
  return <Later>{(views) => <views.DesktopWechatLogin {...props} />}</Later>
}

/** Loads the views when one of them is to be seen. */
function Later({ children }: { children: (views: Views) => ReactNode }) {
  const [views, setViews] = useState<Views>()
  useEffect(() => {
    loading ??= load()
    void loading.then(setViews)
  }, [])
  return views && children(views)
}

async function load(): Promise<Views> {
  for (;;) {
    try {
      // Without `await` a failed import would get past the `catch`, and nothing would be retried.
      return await import('./account-views.ts')
    } catch {
      // The host is away.
      await new Promise((resolve) => setTimeout(resolve, RETRY_MS))
    }
  }
}
