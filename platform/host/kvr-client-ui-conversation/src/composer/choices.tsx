/*
 * Offers the two choices made around a new conversation: the workspace it works in and the model
 * that answers. Both are quiet buttons that open a menu and report the pick through a callback,
 * keeping only the menu's open state themselves. The workspace menu is drawn by a slot, which gets
 * the open state and the anchor, while the model menu is built here from the catalog.
 */
import { workspaceTitle } from '@kestrove-ai/kvr-api-remotes'
import type { RenderSlot } from '@kestrove-ai/kvr-client'
import { Button, Menu } from '@kestrove-ai/kvr-client-ui-primitives'
import type { ModelCatalog, ModelChoice, WorkspaceListItem } from '@kestrove-ai/kvr-session'
import ChevronDown from 'lucide-react/icons/chevron-down'
import Folder from 'lucide-react/icons/folder'
import { useRef, useState } from 'react'
import { useTexts } from '../use-texts.ts'

/** Where a new conversation works. The menu belongs to whoever fills the slot. */
export function WorkspaceChoice({
  workspace,
  renderSlot,
  startSession,
}: {
  /**
   * Undefined while none is chosen; the button then asks for a choice and has no path as its
   * title.
   */
  workspace: WorkspaceListItem | undefined
  renderSlot: RenderSlot
  startSession: (workspaceId: string) => void
}) {
  const t = useTexts()
  const anchorRef = useRef<HTMLButtonElement>(null)
  // The button only opens. Closing is up to the slot, through `onClose`.
  const [open, setOpen] = useState(false)
  return (
    <>
      <Button
        ref={anchorRef}
        look="quiet"
        className="kvr-choice"
        title={workspace?.path}
        aria-haspopup="menu"
        aria-expanded={open}
        onClick={() => setOpen(true)}
      >
        <Folder size={14} aria-hidden />
        <span>{workspace ? workspaceTitle(workspace.title, t('workspace.defaultName')) : t('workspace.choose')}</span>
        <ChevronDown size={13} aria-hidden />
      </Button>
      {renderSlot('conversation.hero.workspace', {
        open,
        anchorRef,
        selectedId: workspace?.workspaceId,
        onPick: startSession,
        onClose: () => setOpen(false),
      })}
    </>
  )
}

/** The model of new conversations. */
export function ModelMenu({ catalog, select }: { catalog: ModelCatalog; select: (choice: ModelChoice) => void }) {
  const t = useTexts()
  // Doubles as the open state: the menu is open exactly while there is an element to anchor it to.
  const [anchor, setAnchor] = useState<HTMLElement | null>(null)
  // One flat list in the catalog's order. A provider with two models followed by one with a single
  // model gives the ids "0", "1" and "2", with a separator before "2".
  const choices = catalog.providers.flatMap((provider) =>
    provider.models.map((model) => ({ provider: provider.id, model: model.id, name: model.name })),
  )
  // Compares the provider too, as two providers may offer a model of the same id. Without a
  // current model nothing matches.
  const isCurrent = ({ provider, model }: ModelChoice) =>
    provider === catalog.current?.provider && model === catalog.current.model
  // The label falls back from the model's name to its bare id, for a current model that the
  // catalog does not list, and then to the invitation to choose.
  return (
    <>
      <Button
        look="quiet"
        className="kvr-choice"
        aria-haspopup="menu"
        aria-expanded={anchor !== null}
        onClick={(event) => setAnchor(event.currentTarget)}
      >
        <span>{choices.find(isCurrent)?.name ?? catalog.current?.model ?? t('model.choose')}</span>
        <ChevronDown size={13} aria-hidden />
      </Button>
      {anchor && (
        <Menu
          label={t('model.choose')}
          anchor={anchor}
          side="top"
          items={choices.map((choice, index) => ({
            id: String(index),
            label: choice.name,
            selected: isCurrent(choice),
            separatorBefore: index > 0 && choices[index - 1]!.provider !== choice.provider,
          }))}
          onSelect={(id) => {
            // The id is the place in `choices`, so the items must keep that list's order and
            // length.
            const { provider, model } = choices[Number(id)]!
            select({ provider, model })
          }}
          onClose={() => setAnchor(null)}
        />
      )}
    </>
  )
}
