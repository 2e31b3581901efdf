/** The script that spools one raw job. Its inputs come from the environment, so no job data is ever part of its text. */
import { failingLoudly } from './powershell.ts';

/** C# 5, the newest that the compiler of Windows PowerShell 5.1 accepts. */
const SPOOLER_WRITER = `using System;
using System.Runtime.InteropServices;

public static class MirelRawPrinter {
  const uint PRINTER_ATTRIBUTE_WORK_OFFLINE = 0x00000400;

  [StructLayout(LayoutKind.Sequential, CharSet = CharSet.Unicode)]
  public struct DOC_INFO_1 {
    public string pDocName, pOutputFile, pDatatype;
  }

  [StructLayout(LayoutKind.Sequential)]
  public struct PRINTER_INFO_2 {
    public IntPtr pServerName, pPrinterName, pShareName, pPortName, pDriverName, pComment, pLocation;
    public IntPtr pDevMode, pSepFile, pPrintProcessor, pDatatype, pParameters, pSecurityDescriptor;
    public uint Attributes, Priority, DefaultPriority, StartTime, UntilTime, Status, cJobs, AveragePPM;
  }

  [DllImport("winspool.drv", CharSet = CharSet.Unicode, SetLastError = true)]
  static extern bool OpenPrinterW(string name, out IntPtr printer, IntPtr defaults);
  [DllImport("winspool.drv", CharSet = CharSet.Unicode, SetLastError = true)]
  static extern bool GetPrinterW(IntPtr printer, int level, IntPtr buffer, int size, out int needed);
  [DllImport("winspool.drv", CharSet = CharSet.Unicode, SetLastError = true)]
  static extern uint StartDocPrinterW(IntPtr printer, int level, ref DOC_INFO_1 document);
  [DllImport("winspool.drv", SetLastError = true)]
  static extern bool StartPagePrinter(IntPtr printer);
  [DllImport("winspool.drv", SetLastError = true)]
  static extern bool WritePrinter(IntPtr printer, byte[] bytes, int count, out int written);
  [DllImport("winspool.drv", SetLastError = true)]
  static extern bool EndPagePrinter(IntPtr printer);
  [DllImport("winspool.drv", SetLastError = true)]
  static extern bool EndDocPrinter(IntPtr printer);
  [DllImport("winspool.drv", SetLastError = true)]
  static extern bool ClosePrinter(IntPtr printer);

  public static uint SendRaw(string name, byte[] bytes) {
    IntPtr printer;
    if (!OpenPrinterW(name, out printer, IntPtr.Zero)) throw LastError("cannot open printer '" + name + "'");
    try {
      EnsureReady(printer);
      DOC_INFO_1 document = new DOC_INFO_1 { pDocName = "Harbrin Receipt", pOutputFile = null, pDatatype = "RAW" };
      uint jobId = StartDocPrinterW(printer, 1, ref document);
      if (jobId == 0) throw LastError("StartDocPrinter failed");
      try {
        if (!StartPagePrinter(printer)) throw LastError("StartPagePrinter failed");
        int written;
        if (!WritePrinter(printer, bytes, bytes.Length, out written)) throw LastError("WritePrinter failed");
        if (written < bytes.Length) throw new Exception("WritePrinter accepted " + written + " of " + bytes.Length + " bytes");
        EndPagePrinter(printer);
      } finally {
        EndDocPrinter(printer);
      }
      return jobId;
    } finally {
      ClosePrinter(printer);
    }
  }

  // A queue opens even when its device is unplugged, and the job would wait there while the till reports success.
  static void EnsureReady(IntPtr printer) {
    int needed;
    GetPrinterW(printer, 2, IntPtr.Zero, 0, out needed);
    if (needed == 0) return;
    PRINTER_INFO_2 info;
    IntPtr buffer = Marshal.AllocHGlobal(needed);
    try {
      if (!GetPrinterW(printer, 2, buffer, needed, out needed)) return;
      info = (PRINTER_INFO_2)Marshal.PtrToStructure(buffer, typeof(PRINTER_INFO_2));
    } finally {
      Marshal.FreeHGlobal(buffer);
    }
    RefuseIf(info.Attributes, PRINTER_ATTRIBUTE_WORK_OFFLINE, "printer is set to 'Use Printer Offline' in Windows");
    RefuseIf(info.Status, 0x00000080, "printer is offline");
    RefuseIf(info.Status, 0x00001000, "printer is not available");
    RefuseIf(info.Status, 0x00000010, "printer is out of paper");
    RefuseIf(info.Status, 0x00000008, "printer has a paper jam");
    RefuseIf(info.Status, 0x00400000, "printer cover is open");
    RefuseIf(info.Status, 0x00100000, "printer needs attention");
    RefuseIf(info.Status, 0x00000002, "printer reported an error");
  }

  static void RefuseIf(uint flags, uint flag, string reason) {
    if ((flags & flag) != 0) throw new Exception(reason);
  }

  static Exception LastError(string what) {
    int code = Marshal.GetLastWin32Error();
    return new Exception(what + " (Win32 error " + code + ")");
  }
}`;

/**
 * The printer lookup has its own `catch`, so its failure does not stop the job, and it comes
 * first, so its line is written even if spooling then fails. Any other error reaches the wrapper,
 * which writes the message to the error stream and exits with 1. The C# stands in a single-quoted
 * here-string, where PowerShell leaves `$` and quotes alone; the closing `'@` must stay at the
 * very start of its line. The job id is written only after `SendRaw` returns, so that line means
 * the spooler took every byte, not that the paper came out.
 */
export const WINSPOOL_HELPER_SCRIPT = failingLoudly(`  $name = $env:MIREL_PRINTER_NAME
  $file = $env:MIREL_PRINT_FILE
  if (-not $name) { throw 'no printer name supplied' }
  if (-not $file) { throw 'no payload file supplied' }
  try {
    $info = Get-CimInstance -ClassName Win32_Printer -Property Name, PrinterStatus, DriverName |
      Where-Object { $_.Name -eq $name } | Select-Object -First 1 -Property Name, PrinterStatus, DriverName
    if ($info) { [Console]::Out.WriteLine('MIREL_PRINTER_INFO=' + ($info | ConvertTo-Json -Compress)) }
  } catch {}
  Add-Type -TypeDefinition @'
${SPOOLER_WRITER}
'@
  $jobId = [MirelRawPrinter]::SendRaw($name, [System.IO.File]::ReadAllBytes($file))
  [Console]::Out.WriteLine('MIREL_JOB_ID=' + $jobId)`);
