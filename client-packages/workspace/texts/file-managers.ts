/*
 * Builds, for each of six languages, a partial dictionary with the label for opening a folder on
 * Windows, macOS and Linux. The labels are passed by position to texts, which puts them under
 * their keys.
 */
import type { Dictionaries } from '@kestrove-ai/kvr-client-locale'

/** The item that opens a folder, where the other texts of the language don't have it. */
export const fileManagers: Dictionaries = {
  ja: texts('エクスプローラーで開く', 'Finder で開く', 'ファイルマネージャーで開く'),
  es: texts('Abrir en el Explorador de archivos', 'Abrir en el Finder', 'Abrir en el gestor de archivos'),
  fr: texts(
    'Ouvrir dans l’Explorateur de fichiers',
    'Ouvrir dans le Finder',
    'Ouvrir dans le gestionnaire de fichiers',
  ),
  de: texts('Im Explorer öffnen', 'Im Finder öffnen', 'Im Dateimanager öffnen'),
  ru: texts('Открыть в Проводнике', 'Открыть в Finder', 'Открыть в файловом менеджере'),
  pt: texts('Abrir no Explorador de Arquivos', 'Abrir no Finder', 'Abrir no gerenciador de arquivos'),
}

/**
 * The parameter names become the ends of the keys, so renaming one changes a key: mac gives
 * "menu.openWorkspaceFolder.mac".
 */
function texts(windows: string, mac: string, linux: string) {
  return Object.fromEntries(
    Object.entries({ windows, mac, linux }).map(([system, text]) => [`menu.openWorkspaceFolder.${system}`, text]),
  )
}
