import File from 'lucide-react/icons/file'
import FileArchive from 'lucide-react/icons/file-archive'
import FileCode from 'lucide-react/icons/file-code'
import FileImage from 'lucide-react/icons/file-image'
import FileMusic from 'lucide-react/icons/file-music'
import FilePlay from 'lucide-react/icons/file-play'
import FileSpreadsheet from 'lucide-react/icons/file-spreadsheet'
import FileText from 'lucide-react/icons/file-text'
import type { ComponentProps, ComponentType } from 'react'

/** What stands behind the last dot of a file's name; empty for names such as ".profile". */
export function fileExtension(name: string): string {
  return /[^/\\]\.([^./\\\s]+)$/.exec(name)?.[1] ?? ''
}

/** Such as "640 B", "1.5 KB" or "12 MB". */
export function fileSizeText(bytes: number): string {
  const units = ['B', 'KB', 'MB', 'GB', 'TB']
  let size = bytes
  let unit = 0
  while (Math.round(size) >= 1024 && unit < units.length - 1) {
    size /= 1024
    unit += 1
  }
  return `${Number(size.toFixed(unit && size < 10 ? 1 : 0))} ${units[unit]}`
}

const ICONS: [extensions: string, icon: ComponentType<{ size?: number; 'aria-hidden'?: boolean }>][] = [
  ['txt md markdown rtf pdf doc docx odt ppt pptx odp pages key tex log epub', FileText],
  ['xls xlsx ods csv tsv numbers', FileSpreadsheet],
  ['png jpg jpeg gif webp svg bmp ico tif tiff avif heic psd', FileImage],
  ['zip gz tgz bz2 xz zst 7z rar tar jar dmg iso deb rpm', FileArchive],
  ['mp3 wav flac ogg m4a aac opus', FileMusic],
  ['mp4 mov mkv webm avi m4v', FilePlay],
  [
    'js mjs cjs jsx ts mts cts tsx json jsonc html htm css scss less vue svelte astro py rb go rs java kt swift c h cc cpp hpp cs php lua sh bash zsh ps1 bat cmd sql xml yml yaml toml ini',
    FileCode,
  ],
]

/** The icon of a file's kind, by its name. */
export function FileTypeIcon({ path, size = 16 }: { path: string; size?: number }) {
  const extension = fileExtension(path).toLowerCase()
  const [, Icon = File] = ICONS.find(([extensions]) => extension && extensions.split(' ').includes(extension)) ?? []
  return <Icon size={size} aria-hidden />
}

/** Who carries a file while it is dragged within the page. */
export interface FileDragActions {
  start(data: DataTransfer, file: { url: string; name: string }): void
  end(): void
}

interface DraggableImageProps extends ComponentProps<'img'> {
  actions: FileDragActions
  src: string
  alt: string
  fileName: string
}

/** An image that can be dragged as the file that it is. */
export function DraggableImage({ actions, src, alt, fileName, ...rest }: DraggableImageProps) {
  return (
    <img
      {...rest}
      src={src}
      alt={alt}
      draggable
      onDragStart={(event) => actions.start(event.dataTransfer, { url: src, name: fileName })}
      onDragEnd={actions.end}
    />
  )
}
