import { FileTypeIcon } from '@kestrove-ai/kvr-client-ui-primitives'
import Folder from 'lucide-react/icons/folder'

export function ReferenceIcon({ name, appearance }: { name: string; appearance?: 'file' | 'folder' }) {
  return appearance === 'folder' ? <Folder size={14} aria-hidden /> : <FileTypeIcon path={name} size={14} />
}
