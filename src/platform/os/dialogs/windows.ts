import { basename, dirname } from "node:path";
import type { FileFilter } from "../../contract.ts";
import { choice, type DialogProgram, type Run } from "./program.ts";

/** One script shows every dialog. It reads the question from a variable, so no text becomes part of the script. */
const SCRIPT = `
$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = [Text.Encoding]::UTF8
Add-Type -AssemblyName System.Windows.Forms, System.Drawing
[Windows.Forms.Application]::EnableVisualStyles()
$ask = $env:DESK_QUESTION | ConvertFrom-Json
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true }
if ($ask.dialog -eq 'message') {
  $form = New-Object Windows.Forms.Form -Property @{ Text = 'Ostrel'; TopMost = $true; StartPosition = 'CenterScreen'
    FormBorderStyle = 'FixedDialog'; MaximizeBox = $false; MinimizeBox = $false; AutoSize = $true; AutoSizeMode = 'GrowAndShrink' }
  $rows = New-Object Windows.Forms.FlowLayoutPanel -Property @{ FlowDirection = 'TopDown'; AutoSize = $true; WrapContents = $false; Padding = 12 }
  $font = [Drawing.SystemFonts]::MessageBoxFont
  foreach ($text in $ask.text, $ask.detail) {
    if (-not $text) { continue }
    $size = New-Object Drawing.Size 420, 0
    $rows.Controls.Add((New-Object Windows.Forms.Label -Property @{ Text = $text; Font = $font; AutoSize = $true; UseMnemonic = $false; MaximumSize = $size; Margin = 6 }))
    $font = New-Object Drawing.Font $font, 'Regular'
  }
  $bar = New-Object Windows.Forms.FlowLayoutPanel -Property @{ AutoSize = $true; WrapContents = $false; Anchor = 'Right' }
  $script:answer = $null
  $index = 0
  foreach ($label in $ask.buttons) {
    $button = New-Object Windows.Forms.Button -Property @{ Text = $label; AutoSize = $true; UseMnemonic = $false; Tag = $index }
    $button.Add_Click({ $script:answer = $this.Tag; $form.Close() })
    if ($index -eq 0) { $form.AcceptButton = $button }
    if ($index -eq $ask.cancel) { $form.CancelButton = $button }
    $bar.Controls.Add($button)
    $index++
  }
  $rows.Controls.Add($bar)
  $form.Controls.Add($rows)
  if ($ask.look) { [Media.SystemSounds]::($ask.look).Play() }
  [void]$form.ShowDialog()
  ConvertTo-Json $script:answer
  exit
}
if ($ask.dialog -eq 'folder') {
  $dialog = New-Object Windows.Forms.FolderBrowserDialog -Property @{ Description = $ask.title; ShowNewFolderButton = $true; SelectedPath = $ask.folder }
} elseif ($ask.dialog -eq 'save') {
  $dialog = New-Object Windows.Forms.SaveFileDialog -Property @{ OverwritePrompt = $true; AddExtension = $true; DefaultExt = $ask.extension }
} else {
  $dialog = New-Object Windows.Forms.OpenFileDialog -Property @{ Multiselect = $ask.multiple }
}
if ($ask.dialog -ne 'folder') {
  $dialog.Title = $ask.title; $dialog.Filter = $ask.filter; $dialog.InitialDirectory = $ask.folder; $dialog.FileName = $ask.name
}
if ($dialog.ShowDialog($owner) -ne 'OK') { 'null'; exit }
$paths = if ($ask.dialog -eq 'folder') { $dialog.SelectedPath } else { $dialog.FileNames }
ConvertTo-Json -InputObject @($paths)`;

export const windows: DialogProgram = {
  asksToReplace: async () => true,

  open({ title, kind, multiple = false, filters, defaultPath }, run) {
    return ask(run, { dialog: kind, title, multiple, filter: patterns(filters), folder: defaultPath });
  },

  async save({ title, filters, defaultPath }, run) {
    const place = defaultPath && { folder: dirname(defaultPath), name: basename(defaultPath) };
    const extension = filters?.[0]?.extensions[0];
    const question = { dialog: "save", title, extension, filter: patterns(filters), ...(place || {}) };
    return (await ask<string[] | null>(run, question))?.[0] ?? null;
  },

  async message({ kind, message, detail, buttons, cancel }, run) {
    const look = { info: "Asterisk", question: "Question", warning: "Exclamation", error: "Hand" }[kind];
    const question = { dialog: "message", text: message, detail, look, buttons, cancel };
    return (await ask<number | null>(run, question)) ?? cancel;
  },
};

const patterns = (filters: FileFilter[] = []) =>
  filters
    .map(
      ({ name, extensions }) => `${name.replaceAll("|", "/")}|${extensions.map((it) => `*.${it}`).join(";")}`,
    )
    .join("|");

async function ask<Answer>(run: Run, question: object): Promise<Answer> {
  const outcome = await run("powershell", ["-NoProfile", "-STA", "-Command", SCRIPT], {
    DESK_QUESTION: JSON.stringify(question),
  });
  return JSON.parse(choice({ ...outcome, code: outcome.code === 0 ? 0 : null })!);
}
