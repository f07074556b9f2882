import Clock from 'lucide-react/icons/clock'
import { ListPage, ListRow } from '../pages/list-page.tsx'
import type { Page, PanelProps } from '../pages/page.ts'
import { useListing } from '../pages/use-listing.ts'
import { listTasks } from './tasks-api.ts'
import { tasksTexts } from './texts.ts'

/** What agents do by themselves at its time. */
export const tasks: Page = { id: 'tasks', icon: Clock, texts: tasksTexts, Panel: TasksPanel }

function TasksPanel({ t, close }: PanelProps) {
  return (
    <ListPage t={t} close={close} listing={useListing(listTasks)}>
      {({ id, title, description, instruction }) => (
        <ListRow key={id} title={title} detail={description || instruction} />
      )}
    </ListPage>
  )
}
