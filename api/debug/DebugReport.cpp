#include "api/debug/DebugReport.h"

#include <sys/stat.h>

#include <array>
#include <cerrno>
#include <cstring>
#include <ctime>

#include "api/InterfaceFrame.h"

namespace quiren {
namespace {

// Creates a folder for a report in `directory`, with another one for the results, and returns its
// path. Its name is the time, followed by a number if there is a folder of that name already.
std::string CreateReportFolder(const std::string& directory) {
  constexpr mode_t kMode = 0775;  // only the owner and his group may write
  const std::time_t now = std::time(nullptr);
  std::tm local = {};
  localtime_r(&now, &local);
  char name[32];
  std::strftime(name, sizeof(name), "%Y_%m_%d_%H_%M_%S", &local);

  // If there is a folder of this name already, try the name with a number behind it.
  const std::string wanted = directory + name;
  std::string path = wanted;
  for (int i = 1; mkdir(path.c_str(), kMode) != 0 && errno == EEXIST; ++i) {
    path = fmt::format("{}_{}", wanted, i);
  }
  mkdir((path + "/result/").c_str(), kMode);
  if (IsDebugging(kDebugExecution)) LogInfo("Create report, path: {}", path);
  return path;
}

void LogRow(const DebugReport::Row& row) {
  if (!IsDebugging(kDebugExecution)) return;
  LogInfo("[DumpReport]: {} ,Idx:{}, Target: {}", row.layerName, row.label, row.target);
}

}  // namespace

// Returns each byte as three decimal digits and a space: "007 128 255 ". Results can have millions
// of bytes, so the text of each possible byte is formatted only once.
std::string FormatBytes(std::span<const uint8_t> bytes) {
  constexpr size_t kWidth = 4;  // three digits and a space
  constexpr int kNumBytes = 256;
  static const auto kTexts = [] {
    std::array<char[kWidth], kNumBytes> texts;
    for (int i = 0; i < kNumBytes; ++i) {
      std::memcpy(texts[i], fmt::format("{:03} ", i).data(), kWidth);
    }
    return texts;
  }();

  std::string text(bytes.size() * kWidth, ' ');
  char* position = text.data();
  for (const uint8_t byte : bytes) {
    std::memcpy(position, kTexts[byte], kWidth);
    position += kWidth;
  }
  return text;
}

// Creates the folder of a report, and begins the files summary.html and config.json in it.
DebugReport::DebugReport(const std::string& directory, const DebugConfig& config)
    : isBinary_(config.isBinary),
      path_(CreateReportFolder(directory)),
      summary_(path_ + "/summary.html"),
      config_(path_ + "/config.json") {
  if (!summary_) LogError("Create summary.html fail");
  if (!config_) LogError("Create config.json fail");
  summary_ << R"(<html>
<head>
<style>
table, th, td {
  border: 1px solid black;
border-collapse: collapse}
</style>
</head>
<body><br>
<table>
<tr>
<th>LayerIdx</th>
<th>Layer Name</th>
<th>Execution Device</th>
<th>Execution Result</th></tr>
)" << std::flush;
  config_ << fmt::format(R"({{

    "Format": [
        {{
            "format" : "{}"
        }}
    ],


    "Running Mode": [
        {{
            "mode" : "{}"
        }}
    ],

)",
                         isBinary_ ? "binary" : "normal", config.runsNormally ? "normal" : "debug")
          << std::flush;
}

// Writes the ends of summary.html and config.json, which the other functions have left open.
DebugReport::~DebugReport() {
  summary_ << "\n</body></html>";
  config_ << (hasLayerConfigs_ ? "\n        }\n    ]" : "    \"Layers\": []") << "\n\n}";
}

void DebugReport::BeginRow(const Row& row) {
  LogRow(row);
  const std::string target =
      row.isFallbackTarget ? "<font color = red>" + row.target + "</font>" : row.target;
  summary_ << fmt::format("<tr>\n<th>{}</th>\n<th>{}</th>\n<th>{}</th>\n", row.label, row.layerName,
                          target)
           << std::flush;
}

// Writes a result of a layer to a file of its own, as bytes or as text, and links to it from the
// layer's row in the summary.
void DebugReport::AddResult(const Row& row, uint32_t index, std::span<const uint8_t> bytes) {
  LogRow(row);
  const std::string name = fmt::format("result/{}_{}_{}", row.label, row.layerName, index);

  // Add a cell with the link, and end the row that BeginRow has begun. If the layer has further
  // results, their cells come after this end, and browsers show each in a new row.
  summary_ << fmt::format("<th><a href=\"{}\">{}_result_{} </a></th></tr>\n", name, row.layerName,
                          index)
           << std::flush;

  // Write the file, either only the bytes, or text that also names the layer and its target.
  std::ofstream file(path_ + "/" + name, std::ios::binary);
  if (!file) return LogError("Create raw data file fail");
  if (isBinary_) {
    file.write(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    return;
  }
  const std::string text = FormatBytes(bytes);
  if (IsDebugging(kDebugExecution)) LogInfo("Result[{}]: {}", index, text);
  file << fmt::format("Layer Name:{}\nTarget Name:{}\nResult[{}]: ", row.layerName, row.target,
                      index)
       << text;
}

void DebugReport::AddRemark(const std::string& remark) {
  summary_ << fmt::format("<th>{}</th></tr>\n", remark) << std::flush;
}

void DebugReport::AddFailure(const std::string& label, const std::string& layerName,
                             const std::string& reason) {
  summary_ << fmt::format("</table>\n<p><font color = red>{} {} failed: {}</font></p>\n", label,
                          layerName, reason)
           << std::flush;
}

// Adds a layer, and the target where it ran, to the list "Layers" of the report's config.json.
void DebugReport::AddLayerConfig(uint32_t index, const std::string& layerName,
                                 const std::string& target) {
  // A comma follows each entry but the last one. So an entry is ended only by the next call, which
  // knows that a comma is needed, or by the destructor.
  if (hasLayerConfigs_) {
    config_ << "\n        },\n";
  } else {
    config_ << "    \"Layers\": [";
  }
  config_ << fmt::format(R"(
        {{
            "index" : "{}",
            "layerName" : "{}",
            "target" : "{}")",
                         index, layerName, target)
          << std::flush;
  hasLayerConfigs_ = true;
}

}  // namespace quiren
