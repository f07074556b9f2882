/** Only for sentences that people would not understand as the host says them. */
export const en = {
  'working-directory: directory does not exist: {path}': 'The folder {path} does not exist.',
  "ENOENT: {what}, {call} '{path}'": 'There is no {path}.',
  "ENOTDIR: {what}, {call} '{path}'": '{path} is no folder.',
  "EACCES: {what}, {call} '{path}'": 'You have no right to use {path}.',
  "EPERM: {what}, {call} '{path}'": 'The system does not let {path} be changed.',
  "EROFS: {what}, {call} '{path}'": 'The disk of {path} can only be read.',
  "EEXIST: {what}, {call} '{path}'": '{path} is there already.',
  "EBUSY: {what}, {call} '{path}'": 'Another program is using {path}.',
  'ENAMETOOLONG: {what}': 'The name is too long.',
  'ENOSPC: {what}': 'The disk is full.',
  'EISDIR: {what}': 'There is a folder where a file should be.',
  'automation execution interrupted; dispatch was not replayed': 'Velquarin ended before it was done.',
  'automation claim interrupted before dispatch': 'Velquarin ended before it began.',
  'selected workspace is no longer authorized': 'Its workspace was removed.',
  'target conversation is not live': 'Its conversation cannot be opened.',
  'automation was modified or disabled before the scheduled run started':
    'The task was changed or paused before it began.',
  'automation not found': 'This task was deleted.',
  'matching automation already exists; ask whether to overwrite it with automation_update or create another with allowDuplicate:true':
    'There is a task already that does the same.',
  '{app}: cannot read {file}: {problem}': '{file} cannot be read: {problem}',
  'Failed to fetch': 'The agent cannot be reached.',
  'Velquarin could not open the system folder picker': 'The system’s folder dialog could not be opened.',
  'Velquarin could not validate the selected workspace': 'The chosen folder could not be checked. Please try again.',
  'uploaded path cannot be represented as a file reference': 'A file of this name can’t be mentioned in a message.',
}
