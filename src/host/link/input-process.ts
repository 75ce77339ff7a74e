import { spawn } from 'node:child_process';
import { powerShell } from '../windows/powershell';
import type { InputProcess } from './control';

/** Reads one order in each line, answers each with a line, and leaves out what it can't carry out. */
const INPUT_SCRIPT = `
$ErrorActionPreference = 'Stop'
$user32 = Add-Type -PassThru -Namespace Orvanta -Name Input -MemberDefinition '
[DllImport("user32.dll")] public static extern IntPtr SetThreadDpiAwarenessContext(IntPtr context);
[DllImport("user32.dll")] public static extern bool SetCursorPos(int x, int y);
[DllImport("user32.dll")] public static extern void mouse_event(int flags, int dx, int dy, int data, IntPtr extra);
[DllImport("user32.dll")] public static extern void keybd_event(byte key, byte scan, int flags, IntPtr extra);
'
# This process knows scaling, for each monitor: without that, Windows would convert the pixels again.
[void]$user32::SetThreadDpiAwarenessContext([IntPtr](-4))
$buttons = @{ 1 = 0x0002; 2 = 0x0004; 3 = 0x0008; 4 = 0x0010 }
# Keys that the numeric pad has, too. Taken for those, arrows would not select with Shift.
$extended = @(33..40) + @(46, 91, 92, 163, 165)
[Console]::Out.WriteLine('ready')
while ($null -ne ($line = [Console]::In.ReadLine())) {
  try {
    $order = ConvertFrom-Json $line
    if ($order.op -eq 'key') {
      $key = [int]$order.vk
      $flags = 0
      if ($extended -contains $key) { $flags = 1 }
      if (-not $order.down) { $flags += 2 }
      if ($key -ge 1 -and $key -le 254) { $user32::keybd_event($key, 0, $flags, [IntPtr]::Zero) }
    } elseif ($order.op -eq 'move' -or $order.op -eq 'click') {
      [void]$user32::SetCursorPos([int]$order.x, [int]$order.y)
      $button = $buttons[[int]$order.b]
      if ($button) { $user32::mouse_event($button, 0, 0, 0, [IntPtr]::Zero) }
    }
  } catch {}
  [Console]::Out.WriteLine()
}
exit 0`;

export function startInputProcess(): InputProcess {
  const { program, args, env } = powerShell(INPUT_SCRIPT);
  const child = spawn(program, args, { env, stdio: ['pipe', 'pipe', 'ignore'], windowsHide: true });
  const ended = new Promise<boolean>((resolve) => {
    child.once('exit', (code) => resolve(code === 0));
    child.once('error', () => resolve(false));
  });
  /** The first answer says that it is ready. */
  let waiting = 1;
  const isSpeaking = new Promise<boolean>((resolve) => {
    child.stdout.on('data', (answers: Buffer) => {
      waiting -= answers.toString('latin1').split('\n').length - 1;
      resolve(true);
    });
  });
  // It may end at any moment, and `ended` tells that.
  child.stdin.on('error', () => {});

  return {
    ready: Promise.race([isSpeaking, ended.then(() => false)]),
    ended,
    write(order) {
      waiting += 1;
      child.stdin.write(`${JSON.stringify(order)}\n`);
    },
    waiting: () => waiting,
    finish: () => void child.stdin.end(),
    kill: () => void child.kill(),
  };
}
