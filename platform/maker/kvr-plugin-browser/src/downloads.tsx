/*
 * Draws the user's downloads as a list that keeps no state of its own: each row follows from its
 * `status`, and a click only calls `dismiss` or `reveal`. A row therefore changes or goes when the
 * store behind `downloads` does.
 */
import type { Translate } from '@kestrove-ai/kvr-client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { Button, IconButton } from '@kestrove-ai/kvr-client-ui-primitives'
import X from 'lucide-react/icons/x'
import type { Texts } from './texts.ts'

/** A file that the user fetches from a page, as the desktop tells of it. */
export interface ShownDownload {
  id: string
  name: string
  status: 'running' | 'saved' | 'failed'
  received: number
  /**
   * When absent, the row shows the amount received and the bar gets no value, which makes it
   * indeterminate. With 512 of 2048 bytes the row reads "25 %", always rounded down.
   */
  total?: number
  place?: string
}

export interface Downloads extends ExternalStore<readonly ShownDownload[]> {
  dismiss(id: string): Promise<unknown>
  reveal(id: string): Promise<unknown>
}

interface ListProps extends Pick<Downloads, 'dismiss' | 'reveal'> {
  t: Translate<Texts>
  downloads: readonly ShownDownload[]
}

/** What comes, has come or could not come, until the user puts it away. */
export function DownloadList({ t, downloads, dismiss, reveal }: ListProps) {
  // Both calls may be refused. The list then stays as it is, and the rejection does not go
  // unhandled.
  const ignore = () => undefined
  return (
    <ul className="kvr-browser-downloads" aria-label={t('downloads')}>
      {downloads.map(({ id, name, status, received, total, place }) => (
        <li key={id}>
          <span title={place ?? name}>{name}</span>
          <small role="status">
            {status === 'running' ? (total ? `${Math.floor((received / total) * 100)} %` : size(received)) : t(status)}
          </small>
          {status === 'running' && <progress aria-label={name} value={total && received} max={total} />}
          {status === 'saved' && (
            <Button look="quiet" onClick={() => void reveal(id).catch(ignore)}>
              {t('reveal')}
            </Button>
          )}
          <IconButton
            label={t(status === 'running' ? 'cancelDownload' : 'dismiss')}
            onClick={() => void dismiss(id).catch(ignore)}
          >
            <X size={14} aria-hidden />
          </IconButton>
        </li>
      ))}
    </ul>
  )
}

/**
 * Counts 1024 × 1024 bytes as one MB: 1572864 gives "1.5 MB".
 */
function size(bytes: number): string {
  return `${(bytes / 1024 ** 2).toFixed(1)} MB`
}
