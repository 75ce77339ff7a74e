/** The music program's own processes. Windows doesn't care about their case. */
const APP_SOUND_PROCESS_NAMES = ['Яндекс Музыка.exe', 'Yandex Music.exe', 'YandexMusic.exe'];

/**
 * Writes what one program plays to the standard output: 16-bit samples, left and right in turn, 48,000
 * of each a second. It ends with
 *
 * - 0 when nobody reads any more
 * - 3 when the program isn't running
 * - 4 when Windows doesn't answer
 * - 5, 6 or 7 when it refuses, with its reason on the error output
 * - 8 when the program has ended, or its sound has
 * - 1 for all else
 *
 * It is compiled by what every Windows has, which knows no newer C#.
 */
export const APP_SOUND_SCRIPT = `
$ErrorActionPreference = 'Stop'
# They would stand among the samples.
$WarningPreference = $ProgressPreference = 'SilentlyContinue'
$names = ${APP_SOUND_PROCESS_NAMES.map((name) => `'${name}'`).join(', ')}
$query = 'SELECT ProcessId, ParentProcessId, Name FROM Win32_Process'
$own = @(([wmisearcher]$query).Get() | Where-Object { $names -contains $_.Name })
if ($own.Count -eq 0) {
  [Console]::Error.Write('notfound')
  exit 3
}
$ids = @($own | ForEach-Object { $_.ProcessId })
$first = @($own | Where-Object { $ids -notcontains $_.ParentProcessId }) + $own | Select-Object -First 1
Add-Type -IgnoreWarnings -TypeDefinition @'
using System;
using System.Diagnostics;
using System.IO;
using System.Runtime.InteropServices;
using System.Threading;
using Microsoft.Win32.SafeHandles;

public static class AppSound {
  const int FrameBytes = 4;
  const int SecondBytes = 48000 * FrameBytes;

  [StructLayout(LayoutKind.Sequential)]
  public struct Target { public int Kind, ProcessId, Mode; }

  [StructLayout(LayoutKind.Sequential)]
  public struct Blob { public ushort Type, Reserved1, Reserved2, Reserved3; public int Size; public IntPtr Data; }

  [StructLayout(LayoutKind.Sequential, Pack = 2)]
  public struct Format {
    public ushort Tag, Channels;
    public int Rate, BytesPerSecond;
    public ushort FrameBytes, SampleBits, ExtraBytes;
  }

  [ComImport, Guid("1CB9AD4C-DBFA-4C32-B178-C2F568A703B2"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  public interface IClient {
    [PreserveSig] int Initialize(int mode, uint flags, long length, long period, ref Format format, IntPtr session);
    [PreserveSig] int GetBufferSize(out int frames);
    [PreserveSig] int GetStreamLatency(out long latency);
    [PreserveSig] int GetCurrentPadding(out int frames);
    [PreserveSig] int IsFormatSupported(int mode, ref Format format, out IntPtr closest);
    [PreserveSig] int GetMixFormat(out IntPtr format);
    [PreserveSig] int GetDevicePeriod(out long normal, out long least);
    [PreserveSig] int Start();
    [PreserveSig] int Stop();
    [PreserveSig] int Reset();
    [PreserveSig] int SetEventHandle(IntPtr handle);
    [PreserveSig] int GetService(ref Guid kind, [MarshalAs(UnmanagedType.IUnknown)] out object service);
  }

  [ComImport, Guid("C8ADBD64-E71E-48A0-A4DE-185C395CD317"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  public interface ICapture {
    [PreserveSig] int GetBuffer(out IntPtr data, out int frames, out int flags, out long place, out long time);
    [PreserveSig] int ReleaseBuffer(int frames);
    [PreserveSig] int GetNextPacketSize(out int frames);
  }

  [ComImport, Guid("72A22D78-CDE4-431D-B8CC-843A71199B6D"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  public interface IActivation {
    [PreserveSig] int GetActivateResult(out int result, [MarshalAs(UnmanagedType.IUnknown)] out object client);
  }

  [ComImport, Guid("41D949AB-9862-444A-80F6-C261334DA5EB"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  public interface IListener {
    [PreserveSig] int ActivateCompleted(IActivation activation);
  }

  // Says that any thread may call.
  [ComImport, Guid("94EA2B94-E9CC-49E0-C0FF-EE64CA8F5B90"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  public interface IAgile { }

  public class Listener : IListener, IAgile {
    public readonly ManualResetEvent Done = new ManualResetEvent(false);
    public int Result;
    public IClient Client;

    public int ActivateCompleted(IActivation activation) {
      object client = null;
      int answer = activation.GetActivateResult(out Result, out client);
      if (answer < 0) Result = answer;
      Client = client as IClient;
      Done.Set();
      return 0;
    }
  }

  [DllImport("Mmdevapi.dll", ExactSpelling = true)]
  static extern int ActivateAudioInterfaceAsync([MarshalAs(UnmanagedType.LPWStr)] string device, ref Guid kind, ref Blob parameters, IListener listener, out IActivation activation);

  [DllImport("kernel32.dll")]
  static extern IntPtr GetStdHandle(int number);

  public static int Capture(int processId) {
    int code = 1;
    Thread thread = new Thread(() => {
      try { code = Run(processId); }
      catch (Exception error) { Console.Error.Write(error.Message); }
    });
    thread.SetApartmentState(ApartmentState.MTA);
    thread.Start();
    thread.Join();
    return code;
  }

  static int Run(int processId) {
    Process process;
    try { process = Process.GetProcessById(processId); }
    catch (ArgumentException) { return 8; }

    Listener listener = new Listener();
    int result = Activate(processId, listener);
    if (result >= 0) {
      if (!listener.Done.WaitOne(5000)) return 4;
      result = listener.Result;
    }
    IClient client = listener.Client;
    if (result < 0 || client == null) return Refuse("activate", result, 5);

    Format format = new Format {
      Tag = 1, Channels = 2, Rate = 48000, BytesPerSecond = SecondBytes, FrameBytes = FrameBytes, SampleBits = 16
    };
    result = client.Initialize(0, 0x88060000, 200000, 0, ref format, IntPtr.Zero);
    if (result < 0) return Refuse("init", result, 6);
    AutoResetEvent ready = new AutoResetEvent(false);
    client.SetEventHandle(ready.SafeWaitHandle.DangerousGetHandle());
    Guid kind = typeof(ICapture).GUID;
    object service;
    result = client.GetService(ref kind, out service);
    if (result < 0) return Refuse("service", result, 7);
    if (client.Start() < 0) return 8;
    int code = Copy(process, (ICapture)service, ready);
    client.Stop();
    return code;
  }

  static int Activate(int processId, Listener listener) {
    // The sound of this process and of all that it has started.
    Target target = new Target { Kind = 1, ProcessId = processId, Mode = 0 };
    int size = Marshal.SizeOf(typeof(Target));
    IntPtr data = Marshal.AllocHGlobal(size);
    Marshal.StructureToPtr(target, data, false);
    Blob parameters = new Blob { Type = 65, Size = size, Data = data };
    Guid kind = typeof(IClient).GUID;
    IActivation activation;
    return ActivateAudioInterfaceAsync("VAD\\\\Process_Loopback", ref kind, ref parameters, listener, out activation);
  }

  static int Copy(Process process, ICapture capture, AutoResetEvent ready) {
    // The console's own stream keeps it to itself when nobody reads any more.
    FileStream output = new FileStream(new SafeFileHandle(GetStdHandle(-11), false), FileAccess.Write, 1);
    byte[] buffer = new byte[SecondBytes];
    while (!process.HasExited) {
      // A moment of silence says that the capture lives.
      if (!ready.WaitOne(200) && !Write(output, new byte[FrameBytes], FrameBytes)) return 0;
      for (;;) {
        int frames, flags;
        long place, time;
        IntPtr data;
        if (capture.GetNextPacketSize(out frames) < 0) return 8;
        if (frames == 0) break;
        if (capture.GetBuffer(out data, out frames, out flags, out place, out time) < 0) return 8;
        int size = frames * FrameBytes;
        if (size > buffer.Length) buffer = new byte[size];
        if ((flags & 2) != 0) Array.Clear(buffer, 0, size);
        else Marshal.Copy(data, buffer, 0, size);
        if (capture.ReleaseBuffer(frames) < 0) return 8;
        if (!Write(output, buffer, size)) return 0;
      }
    }
    return 8;
  }

  static bool Write(Stream output, byte[] buffer, int size) {
    try {
      output.Write(buffer, 0, size);
      output.Flush();
      return true;
    } catch (IOException) { return false; }
  }

  static int Refuse(string step, int result, int code) {
    Console.Error.Write(step + " " + result.ToString("X8"));
    return code;
  }
}
'@
exit [AppSound]::Capture($first.ProcessId)
`;
