/*
 * Holds the German texts of the desktop settings page as one plain object. The page doesn't import
 * it directly: `desktopSettingsDictionaries` places it under `de`, `applyDesktopSettings`
 * registers it, and components look texts up by key through `t`. Some keys are never written next
 * to a `t` call: the permission section picks them from its `NAMES` and `STATUSES` tables, so a
 * search for `permissionDenied` leads to the table and not to the place where it is shown. The
 * annotation checks the object against the type exported with the English texts, but not what the
 * texts say.
 */
import type { SettingsTexts } from './en.ts'

/**
 * The user is addressed formally, with 'Sie'; the example for the global memory uses 'Antworte'
 * because it speaks to the model. A permission's name and status are joined by a dash into one
 * line, such as 'Mikrofon (Spracheingabe) — Erlaubt', so each half has to work beside the other.
 * `permissionsRequested` appears after asking and also after opening the system's settings, which
 * is why it says that opening them isn't enough. Work in progress ends in '…', as in
 * `globalMemorySaving`, and its outcome does not.
 */
export const de: SettingsTexts = {
  nav: 'Desktop',
  title: 'Velquarin-Einstellungen',
  intro: 'Verwalten Sie das aktive Profil und die Funktionen der Desktop-App.',
  loading: 'Einstellungen werden geladen…',
  unavailable: 'Die Einstellungen sind vorübergehend nicht verfügbar.',
  retry: 'Erneut versuchen',
  operationFailed: 'Das hat nicht geklappt. Bitte versuchen Sie es gleich noch einmal.',
  readOnly: 'Diese Einstellungen können derzeit nicht geändert werden.',
  restarting: 'Ihre Wahl ist gespeichert. Velquarin startet neu, um sie zu übernehmen.',
  restartRequired: 'Ihre Wahl ist gespeichert und gilt, sobald Velquarin neu gestartet ist.',

  openTerminal: 'KVR-Terminal öffnen',
  openingTerminal: 'KVR-Terminal wird geöffnet…',
  openTerminalError:
    'Das KVR-Terminal konnte gerade nicht geöffnet werden. Sie erreichen es weiterhin über das Anwendungsmenü.',

  globalMemoryTitle: 'Globales Gedächtnis',
  globalMemoryIntro: 'Dieser Text gilt für alle Projekte, Unterhaltungen, Automatisierungen und Unteragenten.',
  globalMemoryPrivacy:
    'Das globale Gedächtnis wird mit jeder Modellanfrage gesendet. Geben Sie keine Passwörter, API-Schlüssel oder anderen Geheimnisse ein.',
  globalMemoryLabel: 'Was das Modell immer wissen soll',
  globalMemoryPlaceholder:
    'Zum Beispiel: Antworte auf Deutsch. Halte Code einfach und kommentiere nur, was nicht offensichtlich ist.',
  globalMemoryLoading: 'Globales Gedächtnis wird geladen…',
  globalMemorySave: 'Gedächtnis speichern',
  globalMemorySaving: 'Gedächtnis wird gespeichert…',
  globalMemoryDiscard: 'Änderungen verwerfen',
  globalMemorySaved: 'Gespeichert. Das globale Gedächtnis gilt ab der nächsten Modellanfrage.',
  globalMemorySaveFailed:
    'Das globale Gedächtnis konnte nicht gespeichert werden. Ihr Entwurf ist noch da; versuchen Sie es erneut.',
  globalMemoryChanged:
    'Das Gedächtnis wurde inzwischen geändert und enthält jetzt den Text unten. Speichern Sie noch einmal, um ihn zu ersetzen, oder verwerfen Sie Ihre Änderungen, um ihn zu behalten.',

  profileTitle: 'Profile',
  profileIntro: 'Wählen Sie das Profil für den nächsten Start oder legen Sie ein sicheres Web-Profil an.',
  profileReady: 'Verfügbar',
  profileUnavailable: 'Nicht für die Desktop-App geeignet',
  profileMissing: 'Wird beim ersten Start angelegt',
  activeProfile: 'Aktiv',
  profileName: 'Name des neuen Profils',
  profileNamePlaceholder: 'Zum Beispiel: arbeit',
  create: 'Profil anlegen',
  creatingProfile: 'Profil wird angelegt…',
  deleteProfile: 'Löschen',
  deleteProfileWarning:
    'Die lokalen Einstellungen und Plugin-Dateien des Profils werden gelöscht. Das kann nicht rückgängig gemacht werden.',
  confirmDeleteProfile: 'Profil löschen',
  cancelDeleteProfile: 'Abbrechen',

  permissionsTitle: 'Systemberechtigungen',
  permissionsIntro:
    'Sie werden bei der ersten Verwendung angefragt und gelten für diese App; ein eigenständiger Cua Driver braucht eigene.',
  permissionsRefresh: 'Status aktualisieren',
  permissionsTest: 'Testmitteilung senden',
  permissionsRequest: 'Zugriff anfragen',
  permissionsSettings: 'Systemeinstellungen öffnen',
  permissionsRequested:
    'Erteilen Sie die Berechtigung und aktualisieren Sie dann den Status. Starten Sie neu, wenn das System darum bittet. Das Öffnen der Einstellungen allein genügt nicht.',
  permissionsError: 'Das hat nicht geklappt. Bitte prüfen Sie die Systemeinstellungen.',
  permissionMicrophone: 'Mikrofon (Spracheingabe)',
  permissionAccessibility: 'Bedienungshilfen (Steuerung des Computers)',
  permissionScreen: 'Bildschirmaufnahme (Bildschirmfotos)',
  permissionNotifications: 'Mitteilungen (Neues zu Aufgaben)',
  permissionGranted: 'Erlaubt',
  permissionDenied: 'Abgelehnt',
  permissionUndetermined: 'Noch nicht erteilt',
  permissionRestricted: 'Eingeschränkt',
  permissionUnknown: 'In den Systemeinstellungen prüfen',
  permissionNotApplicable: 'Nicht nötig',

  notificationsTitle: 'Mitteilungen',
  notificationsIntro:
    'Wählen Sie, wann Velquarin Systemmitteilungen sendet. Mitteilungen zu Antworten enthalten einen Auszug daraus; alle anderen enthalten nichts aus Unterhaltungen.',
  notificationsEnabled: 'Desktop-Mitteilungen aktivieren',
  turnCompletion: 'Eine Antwort ist fertig',
  turnFailure: 'Eine Antwort braucht Ihre Aufmerksamkeit',
  jobCompletion: 'Ein Hintergrundauftrag ist fertig',
  jobFailure: 'Ein Hintergrundauftrag braucht Ihre Aufmerksamkeit',
  quickReply: 'Direkt aus der Mitteilung antworten',
  approvalRequest: 'Berechtigungsanfragen (direkt erlauben oder ablehnen)',
  questionRequest: 'Rückfragen',
}
