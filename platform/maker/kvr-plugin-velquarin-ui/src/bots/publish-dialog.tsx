import { Button, Modal, Spinner, useAttempt } from '@kestrove-ai/kvr-client-ui-primitives'
import type { MarketCategory, PageBots, Publication, ShownBot } from '@velquarin/vlq-qz-bot/client'
import { type ReactNode, useEffect, useId, useState } from 'react'
import { named, Part } from './offer-dialog.tsx'
import type { Translate } from './texts.ts'

interface PublishDialogProps {
  t: Translate
  bot: ShownBot
  bots: Pick<PageBots, 'publication' | 'publish' | 'categories'>
  close: () => void
}

/** Gives a bot to the market. Its memory and its tasks can tell of the user, so each of them goes only when chosen. */
export function PublishDialog({ t, bot, bots, close }: PublishDialogProps) {
  const [known, setKnown] = useState<{ whole: Publication; categories: MarketCategory[] }>()
  const { busy, refusal, attempt } = useAttempt()
  const form = useId()
  useEffect(() => {
    void attempt(async () => {
      const [whole, categories] = await Promise.all([bots.publication(bot.id), bots.categories()])
      setKnown({ whole, categories })
    })
  }, [bot.id, bots])

  const publish = async (chosen: FormData, { instructions, memories, tasks }: Publication) => {
    const [memory, task] = [chosen.getAll('memory'), chosen.getAll('task')]
    await bots.publish(bot.id, {
      categoryId: String(chosen.get('category')),
      intro: String(chosen.get('intro')),
      instructions,
      memories: memories.filter((_, index) => memory.includes(`${index}`)),
      tasks: tasks.filter((_, index) => task.includes(`${index}`)),
    })
    close()
  }
  return (
    <Modal
      open
      title={t('publish.title', { name: bot.name })}
      description={t('publish.hint')}
      closeLabel={t('close')}
      onClose={close}
      footer={
        <>
          <Button onClick={close}>{t('cancel')}</Button>
          <Button look="primary" type="submit" form={form} busy={busy} disabled={!known}>
            {t('publish')}
          </Button>
        </>
      }
    >
      <form
        id={form}
        className="velquarin-form"
        onSubmit={(event) => {
          event.preventDefault()
          const chosen = new FormData(event.currentTarget)
          if (known && !busy) void attempt(() => publish(chosen, known.whole))
        }}
      >
        {known ? (
          <>
            <label>
              {t('category')}
              <select name="category">
                {known.categories.map(({ id, name }) => (
                  <option key={id} value={id}>
                    {name}
                  </option>
                ))}
              </select>
            </label>
            <label>
              {t('publish.intro')}
              <input name="intro" defaultValue={bot.description} />
            </label>
            {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, by the keyboard too. */}
            <section className="velquarin-offer-contents" aria-label={bot.name} tabIndex={0}>
              <h3>{t('part.instructions')}</h3>
              <p>{known.whole.instructions}</p>
              <Part title={t('part.memories')} items={choices('memory', known.whole.memories)} />
              <Part
                title={t('part.tasks')}
                items={choices(
                  'task',
                  known.whole.tasks.map(({ name, schedule, action }) => named(`${name} · ${schedule}`, action)),
                )}
              />
            </section>
          </>
        ) : (
          busy && <Spinner />
        )}
        {refusal && <p role="alert">{t(refusal)}</p>}
      </form>
    </Modal>
  )
}

function choices(name: string, items: ReactNode[]): ReactNode[] {
  return items.map((item, index) => (
    <label key={index} className="velquarin-offer-choice">
      <input type="checkbox" name={name} value={index} />
      <span>{item}</span>
    </label>
  ))
}
