/**
 * Holds the picker's texts in English and Chinese; both languages need the same keys, which the
 * components look up.
 */
export const dictionaries = {
  en: {
    title: 'Choose a folder',
    choose: 'Choose this folder',
    up: 'Folder above',
    path: 'Path of the folder',
    empty: 'No folders in here',
    newName: 'Name of a new folder',
    create: 'Create folder',
  },
  zh: {
    title: '选择文件夹',
    choose: '选择此文件夹',
    up: '上级文件夹',
    path: '文件夹路径',
    empty: '此处没有文件夹',
    newName: '新文件夹名称',
    create: '新建文件夹',
  },
}
