/*
 * Holds the words of the folder picker in each language of the interface. The English entry sets
 * the shape, and the others are checked against it when the code compiles, so a missing or
 * misspelt key shows up there and not on the page.
 */
import type { Language } from '@kestrove-ai/kvr-client-locale'

/**
 * A key added here must be added to the seven translations below as well.
 */
const en = {
  title: 'Choose a folder',
  choose: 'Choose this folder',
  up: 'Folder above',
  path: 'Path of the folder',
  empty: 'No folders in here',
  newName: 'Name of a new folder',
  create: 'Create folder',
}

/**
 * The values widen to string, so a translation needs the same keys but not the English words.
 */
export type Texts = typeof en

/**
 * Record demands an entry for every member of Language: a new language compiles only once it has
 * its words here.
 */
export const dictionaries: Record<Language, Texts> = {
  en,
  zh: {
    title: '选择文件夹',
    choose: '选择此文件夹',
    up: '上级文件夹',
    path: '文件夹路径',
    empty: '此处没有文件夹',
    newName: '新文件夹名称',
    create: '新建文件夹',
  },
  ja: {
    title: 'フォルダーを選択',
    choose: 'このフォルダーを選択',
    up: '上のフォルダー',
    path: 'フォルダーのパス',
    empty: 'ここにはフォルダーがありません',
    newName: '新しいフォルダーの名前',
    create: 'フォルダーを作成',
  },
  es: {
    title: 'Elegir una carpeta',
    choose: 'Elegir esta carpeta',
    up: 'Carpeta superior',
    path: 'Ruta de la carpeta',
    empty: 'No hay carpetas aquí',
    newName: 'Nombre de la nueva carpeta',
    create: 'Crear carpeta',
  },
  fr: {
    title: 'Choisir un dossier',
    choose: 'Choisir ce dossier',
    up: 'Dossier parent',
    path: 'Chemin du dossier',
    empty: 'Aucun dossier ici',
    newName: 'Nom du nouveau dossier',
    create: 'Créer un dossier',
  },
  de: {
    title: 'Ordner auswählen',
    choose: 'Diesen Ordner auswählen',
    up: 'Übergeordneter Ordner',
    path: 'Pfad des Ordners',
    empty: 'Hier sind keine Ordner',
    newName: 'Name des neuen Ordners',
    create: 'Ordner erstellen',
  },
  ru: {
    title: 'Выберите папку',
    choose: 'Выбрать эту папку',
    up: 'Папка уровнем выше',
    path: 'Путь к папке',
    empty: 'Здесь нет папок',
    newName: 'Имя новой папки',
    create: 'Создать папку',
  },
  pt: {
    title: 'Escolher uma pasta',
    choose: 'Escolher esta pasta',
    up: 'Pasta acima',
    path: 'Caminho da pasta',
    empty: 'Nenhuma pasta aqui',
    newName: 'Nome da nova pasta',
    create: 'Criar pasta',
  },
}
