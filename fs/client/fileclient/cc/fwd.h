// Names that the client's headers mention without needing their definitions. A source file that
// uses one includes its home: the generated header for a message, fs/rpc for a binding.
#pragma once

#include <sys/uio.h>

#include <cstdint>

#include "fs/common/errors.h"
#include "fs/common/workarea.h"
#include "fs/proto/programs.h"

namespace google::protobuf {
class MessageLite;
}

namespace vexa::fs {

using google::protobuf::MessageLite;

class AttrMsg;
class CompositePolicyInfo;
class CredentialsMsg;
class ExternalAuditRequest;
class FidMsg;
class FileTimeMsg;
class GatewayInfo;
class GetXAttrResponse;
class IPAddress;
class ListInterfaceInfo;
class ListXAttrResponse;
class PathWalkComponentResult;
class PathWalkPlusRequest;
class PathWalkPlusResponse;
class ReadFileRequest;
class ReadFileResponse;
class S3BucketCreateFinishRequest;
class S3BucketCreateFinishResponse;
class Server;
class SetattrMsg;
class WriteFileRequest;
class WriteFileResponse;

enum FileSubType : int;
enum FileType : int;
enum IPType : int;
enum ServerKeyType : int;
enum VolLinkAttributeType : int;

namespace clientdebug {
class GetCidInfoResponse;
class GetZuveInfoResponse;
}  // namespace clientdebug

namespace zuve {
class ClusterInfoRequest;
class ClusterInfoResponse;
class ContainerInfo;
class ContainerLookupResponse;
class ContainerOnFileServerFailRequest;
class ContainerOnFileServerFailResponse;
class ContainerRootLookupResponse;
class GetZkConnectStringResponse;
class TierLookupResponse;
class VolumeContainersResponse;
class VolumeLookupRequest;
class VolumeLookupResponse;
class VolumePropertiesLookupResponse;
}  // namespace zuve

class RpcBinding;
class RpcWorkArea;

class CidCache;
class Fidmap;
class IdleFlusherList;
class Inode;
class InodeTab;
class NameCaches;
class UidCache;
class VexClient;
class VolumeLookup;
class ZuveClient;

}  // namespace vexa::fs
