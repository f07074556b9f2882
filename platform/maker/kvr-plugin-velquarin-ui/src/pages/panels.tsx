/*
 * Builds the content of a page, apart from its registration, so that the large page modules and
 * their stylesheet can be loaded late. `panelOf` looks the page up, registers its texts and
 * returns a component that hands the page what its own `inject` makes of the context. The
 * signed-in account is the key of that component, so a change of account discards its state.
 */
import type { PageContext } from '@kestrove-ai/kvr-client'
import { type ExternalStore, useStore } from '@kestrove-ai/kvr-client-store'
import { installStyles } from '@kestrove-ai/kvr-client-ui-primitives'
import type { VelquarinAuthSnapshot } from 'kvr-plugin-velquarin-provider/client'
import type { ComponentType } from 'react'
import { useState } from 'react'
import { bots } from '../bots/bots-page.tsx'
import { sites } from '../sites/sites-page.tsx'
import { tasks } from '../tasks/tasks-page.tsx'
import css from './list-page.css?inline'
import type { PageId } from './offered-pages.ts'
import type { Page, PanelProps } from './page.ts'
import { commonTexts } from './texts.ts'

const PAGES: Record<PageId, Page> = { sites, tasks, bots }

installStyles('kvr-plugin-velquarin-ui', 'list-page', css)

/** A page's content, with its texts. */
export function panelOf(ctx: PageContext, id: PageId, namespace: string): ComponentType<PanelProps> {
  const { texts, Panel, inject } = PAGES[id]
  // Both sets go into the namespace of the page, so one `t` finds the common texts and its own.
  for (const known of [commonTexts, texts])
    ctx.effect(() => ctx.locale.register(namespace, known), `velquarin-ui: texts of ${id}`)
  const Given = (props: PanelProps) => {
    // The initializer keeps `inject` from running at each render; what it gave stays the same
    // until the key changes.
    const [given] = useState(() => inject?.(ctx))
    return <Panel {...props} {...given} />
  }
  // With another account it begins anew, so that nothing of the last one is left.
  return (props) => (
    <Given
      key={useStore<VelquarinAuthSnapshot | undefined, string>(ctx.get('velquarinAuth') ?? NOBODY, accountOf)}
      {...props}
    />
  )
}

/** Where nobody can sign in. */
const NOBODY: ExternalStore<undefined> = { getSnapshot: () => undefined, subscribe: () => () => undefined }

/**
 * User `mei` without a tenant gives `mei undefined`, and nobody gives `undefined undefined`.
 * Another tenant of the same user counts as another account too.
 */
function accountOf(signIn: VelquarinAuthSnapshot | undefined): string {
  return `${signIn?.user?.id} ${signIn?.tenant?.id}`
}
